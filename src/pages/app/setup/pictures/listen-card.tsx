/*
 * Shows the sample text in a mock window and marks the word being heard. The phase decides the
 * footer's text. Its button stops a reading of the person's own selection directly through ravvel,
 * and otherwise starts or stops the sample through onSample. The word is found once in the joined
 * text and then handed to each paragraph in that paragraph's own offsets.
 */
import './listen-card.css'
import type { ReactNode } from 'react'
import { t, tParts } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import { MockWindow } from '../../../kit/mock-window'
import { type ListenIntro, spokenWord } from '../listen-intro'
import { Pieces } from '../pieces'
import { sampleParagraphs } from '../use-listen-intro'

interface Props {
  intro: ListenIntro
  /** The shortcut's key caps. */
  keys: ReactNode
  onSample: () => void
}

/** A text to select, whose words are marked while they are heard. */
export function ListenIntroCard({ intro, keys, onSample }: Props) {
  const { phase, progress, text, isSample } = intro
  const isReading = phase === 'reading'
  const paragraphs = sampleParagraphs()
  // The two line breaks between paragraphs have to match the + 2 below, or the marks in later
  // paragraphs would shift.
  const word = isReading ? spokenWord(paragraphs.join('\n\n'), text, progress) : null
  let start = 0
  return (
    <MockWindow title={t('setup.listenIntro.windowTitle')} className="listen-intro">
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: from here, the keyboard selects the text. */}
      <article className="selectable" data-test="listen-card" tabIndex={0}>
        <small>{t('setup.listenIntro.meta')}</small>
        <h2>{t('setup.listenIntro.heading')}</h2>
        {paragraphs.map((paragraph) => {
          const from = start
          // Paragraphs of 10 and 20 characters start at 0 and 12, so a word at [15, 19] reaches
          // the second as [3, 7].
          start += paragraph.length + 2
          return <Paragraph key={from} text={paragraph} word={word && [word[0] - from, word[1] - from]} />
        })}
      </article>
      {isReading && <progress max={1} value={progress} aria-label={t('setup.listen.reading')} />}
      <footer>
        <p data-test="listen-how">
          {isReading ? (
            <span className="listen-reading" data-test="listen-reading">
              <i />
              <i />
              <i />
              {t('setup.listen.reading')}
            </span>
          ) : phase === 'starting' ? (
            t('setup.listen.starting')
          ) : (
            <Pieces>{tParts('setup.listen.instruction', { keys })}</Pieces>
          )}
        </p>
        {(isReading || phase === 'starting') && !isSample ? (
          <Button small icon="stop" test="listen-stop" onClick={() => ravvel.setup.listenStop()}>
            {t('bar.pill.stop')}
          </Button>
        ) : (
          <Button small icon={isSample ? 'stop' : 'play'} test="listen-sample" onClick={onSample}>
            {t(sampleLabel(intro))}
          </Button>
        )}
      </footer>
    </MockWindow>
  )
}

/**
 * A running sample can be stopped in whatever phase it is, so isSample is asked first.
 */
function sampleLabel({ isSample, phase }: ListenIntro) {
  if (isSample) return 'setup.listenIntro.stop'
  return phase === 'done' ? 'setup.listenIntro.replay' : 'setup.listenIntro.play'
}

function Paragraph({ text, word }: { text: string; word: [start: number, end: number] | null }) {
  // A negative start means that the word lies in an earlier paragraph, or in the gap before this
  // one; a start past the end, that it lies further on. Either way this paragraph is drawn
  // unmarked.
  if (!word || word[0] < 0 || word[0] >= text.length) return <p>{text}</p>
  return (
    <p>
      {text.slice(0, word[0])}
      <mark data-test="listen-word">{text.slice(...word)}</mark>
      {text.slice(word[1])}
    </p>
  )
}
