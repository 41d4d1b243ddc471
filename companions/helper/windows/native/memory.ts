import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

setFlagsFromString('--expose-gc')

/** Frees what nobody needs any more. Node itself waits for new work with that, and may wait with a few large pictures. */
export const tidyUp: () => void = runInNewContext('gc')
