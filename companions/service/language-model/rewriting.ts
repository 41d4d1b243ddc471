import * as z from 'zod'
import { subjectsOf } from '../answers/sentences'
import { enclosed, released } from './enclosed'
import { madeUpIn, namesMadeUpIn } from './facts'
import { type Job, type LanguageModel, type Patience, tokensIn } from './language-model'
import { isTranslated, namesLanguage } from './languages'

export const Text = z.object({ text: z.string() })
/** Writes a text in another way. */
export type Rewriting = Job<z.infer<typeof Text>>

/** Why there is no other text: it is too long for the time that there is, nobody answered, or not with that text. */
export type Fault = 'long' | 'silent' | 'wrong'

/** So many tokens does a model write in a second on a person's own computer. */
const PACE = 40

/** The text and as much of an answer have room beside the prompt. */
const MOST_TOKENS = 1100

/** Somebody's text as they wish it to be. */
export async function rewritten(
  model: LanguageModel,
  job: Rewriting,
  text: string,
  wish: string,
  patience: Patience,
): Promise<{ text: string } | { fault: Fault }> {
  if (tokensIn(text) > Math.min(MOST_TOKENS, (PACE * patience.withinMs) / 1000)) return { fault: 'long' }
  const answer = await model.ask(job, `${enclosed('text', text)}\n${enclosed('wish', wish)}`, patience)
  if (!answer) return { fault: 'silent' }
  const changed = fitted(answer.text, text)
  return changed && isStill(text, changed, wish) ? { text: changed } : { fault: 'wrong' }
}

/** The model's text in the place of the other: with the blanks around it, and without marks that are none of its own. */
function fitted(answer: string, text: string): string {
  const bare = released(answer).replace(/^\s*<text\d*>|<\/text\d*>\s*$/g, '')
  const plain = text.includes('**') ? bare : bare.replaceAll('**', '')
  const before = text.slice(0, text.length - text.trimStart().length)
  return plain.trim() && before + plain.trim() + text.slice(text.trimEnd().length)
}

/** Asks somebody for something, if not with a question mark. */
const ASKS =
  /[?？]|(?<!\p{L})(?:you|your|please|let me know|whether|wonder(?:ing)?|du|dich|dir|dein\p{L}*|ihr\p{L}*|euch|sie|bitte|vous|votre|vos|tu|te|toi|merci|ustede?s?|su|sus|favor|lei|le|ti|suo|sua|tuo|tua|você|seu|je|jij|jouw|u|uw|graag|proszę|pan\p{L}*|ci|cię)(?!\p{L})|ください|下さい|お願い|请|請|您|你|세요/iu
const IS_ANSWER_WISHED =
  /answer|reply|respon[ds]|antwort|répon|rispo(?:nd|st)|odpow|antwoord|返事|返信|答え|回答|回复|回覆|답/i

/** Wishes for other numbers and days: "an hour later", "in miles". */
const IS_CALCULATED = new RegExp(
  [
    'later|earlier|double|half|convert|calculat|in (?:miles|kilomet|euros|dollars|metric)|per ?cent',
    'später|früher|doppel|hälfte|halbier|umrechn|berechn|prozent|más tarde|más temprano|doble|mitad|conv[ie]+rt|calc[uo]l',
    'plus t[ôa]r?[dt]|moitié|più (?:tardi|presto)|doppio|metà|eerder|dubbel|helft|omreken|później|wcześniej|podw[oó]j|połow',
    'przelicz|oblicz|mais (?:tarde|cedo)|dobro|metade|遅|早|倍|半分|換算|計算|늦|일찍|두 배|절반|환산|계산|晚|推迟|推遲|提前|一半|换算|计算',
  ].join('|'),
  'i',
)

/** How models begin when they speak to whoever asks them: "Here is your text:", "You're welcome!" */
const SPEAKS =
  /^\s*(?:.+[:：]\n(?!• )|(?:.{0,20}[,.!] )?(?:here|hier|voici|aqu[ií]|ecco|oto)(?!\p{L})[^:\n]*:|you['’]re (?:\w+ )?welcome|gern geschehen|de rien|de nada|prego|graag gedaan|nie ma za co|どういたしまして|不客[气氣]|천만에요)/iu
const IS_YES_OR_NO =
  /^\s*(?:yes|no|sure|ja|nein|nee|oui|non|s[ií]|sim|não|tak|nie|はい|いいえ|네|아니요|是的|不是?)[,.!、，。！]/i

/** Whether an answer has anything in common with a text or what was wished for it, but for little words. */
function isAbout(answer: string, text: string, wish: string): boolean {
  const words = subjectsOf(answer)
  // "Chairs" and "chair", "gehen" and "gehst".
  const isTold = (word: string) =>
    words.some((it) => it.startsWith(word.slice(0, Math.ceil(0.6 * word.length))))
  const subjects = subjectsOf(text)
  return subjects.length < 3 || [...subjects, ...subjectsOf(wish)].some(isTold)
}

/** Whether an answer is the person's text in other words, and nothing that was said to them about it. */
function isStill(text: string, answer: string, wish: string): boolean {
  if (answer.length > 3 * text.length + 400) return false
  const [opening] = SPEAKS.exec(answer) ?? []
  if (opening && !subjectsOf(opening).some((word) => text.toLowerCase().includes(word))) return false
  if (!IS_ANSWER_WISHED.test(wish)) {
    const isQuestion = /[?？]\s*$/.test(text)
    if (isQuestion && (IS_YES_OR_NO.test(answer) || !ASKS.test(answer))) return false
    if (!namesLanguage(wish) && !isAbout(answer, text, wish)) return false
  }
  if (isTranslated(answer, text) && !namesLanguage(wish)) return false
  const source = `${text}\n${wish}`
  const madeUp = IS_CALCULATED.test(wish) ? namesMadeUpIn(answer, source) : madeUpIn(answer, source)
  return madeUp.length === 0
}
