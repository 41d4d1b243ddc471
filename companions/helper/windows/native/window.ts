import { koffi } from './koffi'

const CreateWindowExW = koffi
  .load('user32.dll')
  .func(
    'void *CreateWindowExW(uint32 extra, str16 kind, str16 title, uint32 style, int x, int y, int width, int height, intptr parent, void *menu, void *module, void *about)',
  )

const FOR_MESSAGES_ONLY = -3

/** A window that nobody sees, for what Windows tells to windows only. */
export const hiddenWindow = (): bigint =>
  CreateWindowExW(0, 'Static', 'Ravvel', 0, 0, 0, 0, 0, FOR_MESSAGES_ONLY, null, null, null)
