/*
 * Types fetchModels for models.test.ts; each argument may be left out.
 */
import type { FetchedModel } from '../companions/service/models/table.mjs'

export function fetchModels(
  models?: FetchedModel[],
  folder?: string,
  options?: { tell?: (line: string) => void; waits?: number[] },
): Promise<void>
