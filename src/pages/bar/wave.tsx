/** How high each of the nine bars can rise, in percent. */
const SHARES = [34, 62, 92, 54, 100, 64, 88, 46, 70]

interface Props {
  /** Up to nine levels from 0 to 1, newest last. */
  levels: number[]
  live: boolean
  /** Lies flat when nothing is heard; the other form always moves a little. */
  microphone: boolean
}

export function LevelWave({ levels, live, microphone }: Props) {
  const heard = live && (levels.at(-1) ?? 0) > 0
  return (
    <span className="wave" data-pulsing={(live && !microphone) || undefined} aria-hidden="true">
      {SHARES.map((share, bar) => {
        // Neighbouring bars show moments far apart, which looks like a voice and not like a ruler.
        const level = levels[levels.length - 1 - ((bar * 4) % 9)] ?? 0
        const style = microphone
          ? { height: 2 + (share / 100) * 14 * (heard ? level : 0) }
          : {
              height: (share / 100) * 16,
              scale: `1 ${live ? Math.max(0.22, Math.min(1, 0.3 + 0.9 * level)) : 0.22}`,
            }
        return <i key={share} style={style} />
      })}
    </span>
  )
}
