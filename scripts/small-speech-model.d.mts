/**
 * Describes a model by its npm package, the folder inside, and a SHA-256 sum for each file name.
 */
interface Model {
  package: string
  folder: string
  files: Record<string, string>
}

export function installSpeechModel(
  model?: Model,
  folder?: string,
  options?: { tell?: (line: string) => void; waits?: number[] },
): Promise<boolean>
