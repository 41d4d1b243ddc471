import { KeyCap } from '../../kit/controls'
import { KeycapHint } from '../../kit/keyboard-hint'
import { type KeyFacts, keyCapsOf } from './key-texts'

/** The dictation key inside a sentence; it shows where the key lies. */
export const KeyChip = ({ facts }: { facts: KeyFacts }) => {
  const caps = keyCapsOf(facts)
  return (
    <KeycapHint keys={caps} hotkey={facts.hotkey}>
      {caps.map((cap) => (
        <KeyCap key={cap}>{cap}</KeyCap>
      ))}
    </KeycapHint>
  )
}
