import * as z from 'zod'
import { record, text, time, url } from './values'

/** Where the browser lands: "/", "/account", "/account/delete", or "/join/" and an invitation's token. */
export const WebHandoffRequest = record(() => ({ next: text(0, 300).optional() }))
export type WebHandoffRequest = z.infer<typeof WebHandoffRequest>

/** A link that signs the browser in, once. */
export const WebHandoff = record(() => ({ url, expiresAt: time }))
export type WebHandoff = z.infer<typeof WebHandoff>

/** A workspace that must be handed over or deleted before its owner's account can go. */
export const DeletionBlocker = record(() => ({
  workspaceId: z.string(),
  name: z.string(),
  members: z.int().positive(),
}))
export type DeletionBlocker = z.infer<typeof DeletionBlocker>

/** `deleteAt` is null while no deletion is scheduled. */
export const AccountDeletion = record(() => ({
  deleteAt: time.nullable(),
  blockers: z.array(DeletionBlocker),
}))
export type AccountDeletion = z.infer<typeof AccountDeletion>

/** The service mails the export instead of answering it. */
export const ExportMailed = record(() => ({ emailed: z.literal(true), bytes: z.int(), expiresAt: time }))
export type ExportMailed = z.infer<typeof ExportMailed>
