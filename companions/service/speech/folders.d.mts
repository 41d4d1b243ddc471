/**
 * Types path builders that neither create a folder nor check for one.
 */
export function speechFolder(name: string): string
export function smallModelFolder(): string
