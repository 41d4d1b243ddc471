import { ravvel } from '../../kit/bridge'
import { useFading } from '../../kit/use-fading'

const COPIED_MS = 1400

/** Copies a text, and says so for a moment. */
export function useCopy(onFailed = () => {}) {
  const [copied, setCopied] = useFading<true>(COPIED_MS)
  return {
    copied: copied === true,
    copy: (text: string) => ravvel.history.copy(text).then(() => setCopied(true), onFailed),
  }
}
