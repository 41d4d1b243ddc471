import * as z from 'zod'
import { id, languageTag, record, text, time, trimmed } from './values'

/** The categories of the Style screen, in the order of its tabs. */
export const StyleCategory = z.enum(['messaging', 'email', 'docs', 'code', 'other'])
export type StyleCategory = z.infer<typeof StyleCategory>

export const Tone = z.enum(['casual', 'neutral', 'formal'])
export type Tone = z.infer<typeof Tone>

/** The kinds of application that a custom style can be used in, as a person thinks of them. */
export const AppType = z.enum(['email', 'chat', 'docs', 'code', 'social'])
export type AppType = z.infer<typeof AppType>

/** An application or site: its id is a catalog name, a bundle identifier, a package or a host name. */
export const AppRef = record(() => ({ id: trimmed(1, 255), name: trimmed(1, 80) }))
export type AppRef = z.infer<typeof AppRef>

/** What the Style screen lets a person type; the service takes more. */
export const STYLE_INSTRUCTIONS_INPUT_MAX = 1000

const instructions = text(0, 4000)

export const CategoryInstructions = record(() => ({
  kind: StyleCategory,
  instructions: z.string(),
  updatedAt: time,
}))
export type CategoryInstructions = z.infer<typeof CategoryInstructions>

/** All five categories in the order of `StyleCategory`, empty ones included. */
export const CategoryInstructionsList = record(() => ({ categories: z.array(CategoryInstructions) }))
export type CategoryInstructionsList = z.infer<typeof CategoryInstructionsList>

/** An empty text clears the category's instructions. */
export const CategoryInstructionsInput = record(() => ({ instructions }))
export type CategoryInstructionsInput = z.infer<typeof CategoryInstructionsInput>

export const CustomStyleInput = record(() => ({
  name: text(0, 200).optional(),
  instructions: text(1, 4000),
  /** Empty `types` and `apps` together mean everywhere. */
  types: z.array(AppType).max(5).optional(),
  apps: z.array(AppRef).max(30).optional(),
  enabled: z.boolean().optional(),
}))
export type CustomStyleInput = z.infer<typeof CustomStyleInput>

export const CustomStyle = record(() => ({
  id,
  /** The category whose instructions this is; null for a style older than those. */
  kind: StyleCategory.nullish(),
  name: z.string(),
  instructions: z.string(),
  types: z.array(AppType),
  apps: z.array(AppRef),
  enabled: z.boolean(),
  createdAt: time,
  updatedAt: time,
}))
export type CustomStyle = z.infer<typeof CustomStyle>

export const CustomStyleList = record(() => ({
  styles: z.array(CustomStyle),
  recentApps: z.array(AppRef),
  popularApps: z.array(AppRef.extend({ type: AppType, ids: z.array(z.string()).optional() })),
}))
export type CustomStyleList = z.infer<typeof CustomStyleList>

/** Instructions tried on a sample without saving them. `kind` with `tone` wins over `type`. */
export const CustomStyleTry = record(() => ({
  instructions,
  text: trimmed(1, 2000),
  language: languageTag.optional(),
  type: AppType.optional(),
  kind: StyleCategory.optional(),
  tone: Tone.optional(),
}))
export type CustomStyleTry = z.infer<typeof CustomStyleTry>

export const CustomStyleTryResult = record(() => ({ before: z.string(), after: z.string() }))
export type CustomStyleTryResult = z.infer<typeof CustomStyleTryResult>
