/**
 * Types for the functions that name the folders of speech models.
 */
export function smallModelFolder(): string
export function startsModels(): string
export function fetchedFolder(model: { name: string }): string | null
