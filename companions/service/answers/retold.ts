/** The words that tell of somebody. */
interface Person {
  subject: string
  object: string
  whose: string
  own: string
  self: string
  is: string
  was: string
}

const person = (words: string): Person => {
  const [subject, object, whose, own, self, is, was] = words.split(' ') as [string, ...string[]]
  return { subject, object, whose, own, self, is, was } as Person
}
const ME = person('I me my mine myself am was')
const YOU = person('you you your yours yourself are were')
const THEM = person('they them their theirs themselves are were')

/** Who the speaker and the listener are to the reader of what was said; absent: "I" and "you" stay. */
interface Readers {
  speaker?: Person
  listener?: Person
}

/** Notes say "I" of whose they are, whoever spoke. */
export const OWN_WORDS_IN_NOTES: Readers = { listener: THEM }
export const THEIR_WORDS_IN_NOTES: Readers = { speaker: THEM, listener: ME }
export const THEIR_WORDS_TO_THEM: Readers = { speaker: YOU, listener: ME }
/** For a reader who wasn't there. */
export const WORDS_AMONG_OTHERS: Readers = { speaker: THEM, listener: THEM }
/** For somebody else who reads the speaker's notes. */
export const wordsOf = (name: string): Readers => ({
  speaker: { ...THEM, object: name, whose: `${name}’s`, own: `${name}’s` },
})

const SPEAKER = /^(?:I|me|my|mine|myself)\b/i
/** "Monday, I mean" stays as it is, and so does "excuse me". */
const WORDS =
  /\b(?<!excuse )(?!I meant?\b|I['’]m sorry\b)(?:(?<subject>I|you)(?:(?: (?<is>am|are)| (?<was>was|were)|['’](?<short>m|re))\b)?|(?<object>me)|(?<whose>my|your)|(?<own>mine|yours)|(?<self>myself|yourself))\b/gi

/** "You" is one word in "the file you sent" and in "I sent you the file". */
const ACTS =
  /^(?:['’]|(?: (?:also|just|really|still|all|both|already|never))? (?:have|had|need|want|can|can['’]t|could|will|won['’]t|would|should|must|may|might|do|don['’]t|did|didn['’]t|get|got|like|think|know|said|sent|gave|told|asked|made|wrote|mentioned|see|saw|find|found|prefer|agree|decide|send|use|showed|promised|wanted|needed|liked)\b)/i
const BEFORE_SUBJECT =
  /\b(?:if|when|what|where|how|that|whatever|whenever|because|until|once|while|whether|which|why) $/i
const BEFORE_OBJECT = /\b(?:let|help|make|have) $/i

/** What somebody said, in the words of whoever writes it down. */
export const retold = (text: string, { speaker, listener }: Readers): string =>
  text.replace(WORDS, (word, ...found) => {
    const { subject, is, was, short, whose, own, self } = found.at(-1)
    const who = SPEAKER.test(word) ? speaker : listener
    if (!who) return word
    if (is || short) return `${who.subject} ${who.is}`
    if (was) return `${who.subject} ${who.was}`
    if (whose) return who.whose
    if (own) return who.own
    if (self) return who.self
    const at: number = found.at(-3)
    const before = text.slice(0, at)
    const acts = ACTS.test(text.slice(at + word.length)) && !BEFORE_OBJECT.test(before)
    return subject && (acts || BEFORE_SUBJECT.test(before) || /^I$/i.test(subject)) ? who.subject : who.object
  })
