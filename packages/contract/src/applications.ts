import type { StyleCategory, Tone } from './styles'

const list = (names: string) => names.split(', ')

/**
 * Where people write messages, letters, code and documents; the first kind that fits counts. Names may stand anywhere
 * in the application's name or bundle identifier, `words` only alone.
 */
const KIND_BY_APP: ReadonlyArray<{ kind: StyleCategory; names: string[]; words?: RegExp }> = [
  {
    kind: 'messaging',
    names: [
      ...list('slack, messages, mobilesms, whatsapp, discord, telegram, signal, teams, messenger, imessage'),
      ...list('wechat, 微信, tencent.xin, feishu, 飞书, larksuite, dingtalk, 钉钉, naver.line, kakaotalk'),
    ],
    words: /\b(?:lark|line)\b/,
  },
  {
    kind: 'email',
    names: list(
      'com.apple.mail, outlook, gmail, superhuman, spark, hey.com, airmail, mimestream, thunderbird, kmail',
    ),
    words: /\bmail\b/,
  },
  {
    kind: 'code',
    names: [
      ...list(
        'xcode, vscode, visual studio code, cursor, zed, jetbrains, intellij, pycharm, webstorm, sublime, nova',
      ),
      ...list('terminal, iterm, warp, ghostty, kitty, alacritty, wezterm'),
    ],
  },
  {
    kind: 'docs',
    names: [
      ...list('notes, notion, pages, word, google docs, docs.google, obsidian, linear, bear, craft'),
      ...list('confluence, textedit, libreoffice writer, libreoffice-writer'),
    ],
  },
]

/** What an application is for, by its name or identifier. */
export function kindForApp(app?: { name: string; bundleId?: string } | null): StyleCategory {
  if (!app) return 'other'
  const text = `${app.name} ${app.bundleId ?? ''}`.toLowerCase()
  const fits = ({ names, words }: (typeof KIND_BY_APP)[number]) =>
    names.some((name) => text.includes(name)) || words?.test(text)
  return KIND_BY_APP.find(fits)?.kind ?? 'other'
}

/** How texts sound where the person has saved no style. */
export const defaultTone = (kind: StyleCategory): Tone => (kind === 'messaging' ? 'casual' : 'neutral')
