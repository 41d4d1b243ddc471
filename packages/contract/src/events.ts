import * as z from 'zod'
import './values'

/** Where an event happened; "bar" is the floating dictation bar, "keyboard" a phone's. */
export const ActivationSurface = z.enum(['app', 'keyboard', 'bar', 'server'])
export type ActivationSurface = z.infer<typeof ActivationSurface>

const surface = ActivationSurface.optional()

/** A step of a person's first use that only the application can see. */
export const ActivationEvent = z.discriminatedUnion('event', [
  z.object({ event: z.literal('mic_permission'), result: z.enum(['granted', 'denied']), surface }),
  z.object({ event: z.enum(['keyboard_added', 'keyboard_full_access', 'keyboard_enabled']) }),
  z.object({ event: z.enum(['dictation_attempted', 'dictation_succeeded']), surface }),
  z.object({
    event: z.literal('dictation_failed'),
    surface,
    /** A short code such as "mic_denied". */
    reason: z.string().regex(/^[a-z0-9_]{1,40}$/),
  }),
])
export type ActivationEvent = z.infer<typeof ActivationEvent>
