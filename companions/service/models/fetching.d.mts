export interface ModelFile {
  name: string
  bytes: number
  sha256: string
  /** Where it lies when that isn't its name under the model's address. */
  address?: string
}

export interface Model {
  address: string
  files: ModelFile[]
}

interface Options {
  /** So long it waits after each break in a row, in milliseconds. */
  waits?: number[]
  /** Told how much is still missing, as it comes. */
  onMissing?: (bytes: number) => void
}

export function fetchModel(model: Model, folder: string, options?: Options): Promise<void>
export function missingBytes(model: Model, folder: string): number
export function fetchFile(
  file: { address: string; bytes: number; sha256: string },
  path: string,
  options?: Options,
): Promise<void>
export function fetchList(address: string, path: string): Promise<void>
