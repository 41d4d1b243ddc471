/**
 * Describes a model file by name, exact byte count and SHA-256 sum.
 */
interface File {
  name: string
  bytes: number
  sha256: string
}

export function fetchModel(
  model: { address: string; files: File[] },
  folder: string,
  options?: { tell?: (line: string) => void; waits?: number[] },
): Promise<void>
