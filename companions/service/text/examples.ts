/** What the application gives as examples in its other languages, by the English words that do the same. */
const EXAMPLES: Record<string, string> = {
  'all lowercase':
    'alles kleingeschrieben|todo en minúsculas|tout en minuscules|tutto minuscolo|すべて小文字|모두 소문자|alles in kleine letters|same małe litery|tudo em minúsculas|英文全小写|英文全小寫',
  'no exclamation marks':
    "keine ausrufezeichen|sin signos de exclamación|sans points d'exclamation|niente punti esclamativi|感嘆符なし|느낌표 없이|geen uitroeptekens|bez wykrzykników|sem pontos de exclamação|不用感叹号|不用驚嘆號",
  'numbered lists':
    'nummerierte listen|listas numeradas|listes numérotées|elenchi numerati|番号付きリスト|번호 목록|genummerde lijsten|listy numerowane|用编号列表|編號清單',
  'friendly and short':
    'freundlich und kurz|amable y breve|sympa et court|cordiale e breve|親しみやすく短く|친근하고 짧게|vriendelijk en kort|przyjaźnie i krótko|simpático e curto|友好简短|親切簡短',
  'warm but brief':
    'cercano pero breve|chaleureux mais bref|cordiale ma breve|丁寧だが簡潔に|따뜻하지만 짧게|vriendelijk maar kort|cordial e breve|亲切但简短|親切但簡短',
  warm: 'herzlich|ciepło',
  'but brief': 'aber knapp|ale krótko',
  // Nothing is done for these, in English neither.
  '': [
    'kurze zeilen|líneas cortas|phrases courtes|righe brevi|短い行|짧은 줄|korte regels|krótkie linijki|linhas curtas|短句',
    'kein gruß am ende|sin despedida|sans formule de fin|senza saluti finali|結びの挨拶なし|끝인사 없이|geen afsluiting|bez podpisu|sem despedida|不要落款|不要署名',
    "kurze absätze|párrafos cortos|paragraphes courts|paragrafi brevi|短い段落|짧은 문단|korte alinea's|krótkie akapity|parágrafos curtos|段落简短|短段落",
    'keine anrede|です・ます調|합니다체|台灣用語',
    'genau meine worte|mis palabras exactas|mes mots exacts|le mie parole esatte|言ったとおりの言葉で|말한 그대로|precies mijn woorden|dokładnie moje słowa|minhas palavras exatas|保留我的原话|保留我的原話',
    "befehle in backticks|comandos entre comillas invertidas|commandes entre accents graves|comandi tra backtick|コマンドはバッククォートで囲む|명령어는 백틱으로 감싸기|commando's tussen backticks|polecenia w backtickach|comandos entre crases|命令用反引号括起来|指令加上反引號",
    'gruß|despedida|signature|firma|結びは|끝인사는|afsluiten met|podpis|结尾写|結尾寫',
  ].join('|'),
}

/**
 * The table turned round: from each translation to its English words. The keys have to be in lower
 * case and with straight apostrophes, because that is how the parts are looked up.
 */
const ENGLISH = new Map(
  Object.entries(EXAMPLES).flatMap(([english, others]) =>
    others.split('|').map((it) => [it, english] as const),
  ),
)
/**
 * A quoted sample is cut out together with the blanks before it, since its own commas would
 * otherwise split it: "Firma «Ciao, Anna»" is looked up as "firma".
 */
const QUOTED = /\s*[„“«「][^“”»」]*[“”»」]/g

/** Instructions in English, where each part of them is an example of another language; all else stays as it is. */
export function inEnglish(wishes: string): string {
  // "Herzlich, aber knapp" becomes "herzlich" and "aber knapp", and in the end "warm, but brief".
  // A translation that contained one of these separators could never be found.
  const parts = wishes
    .replace(QUOTED, '')
    .split(/[,，、;；.。\n]/)
    .map((part) => part.trim().toLowerCase().replaceAll('’', "'"))
    .filter(Boolean)
  const english = parts.map((part) => ENGLISH.get(part))
  // Undefined means unknown, while the empty string means known but without effect, so the two
  // must not be tested alike. One unknown part returns the wishes untouched, quotes included;
  // parts without effect are just left out, so "Herzlich, keine Anrede" gives "warm".
  return english.includes(undefined) ? wishes : english.filter(Boolean).join(', ')
}
