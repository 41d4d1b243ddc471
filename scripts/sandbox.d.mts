export function sandboxArguments(electron: string, system?: { uid?: number; restriction?: string }): string[]
