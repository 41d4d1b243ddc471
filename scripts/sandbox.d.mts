/**
 * Gives the extra arguments that Electron needs: none, or `--no-sandbox`.
 */
export function sandboxArguments(
  electron: string,
  system?: { uid?: number; restrictions?: Record<string, string> },
): string[]
