/** Whether the platform has started; before, Electron refuses most of its calls. */
export const platform = { isReady: false }

export function refuseBeforeReady(refusal: string): void {
  if (!platform.isReady) throw new Error(refusal)
}
