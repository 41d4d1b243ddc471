/** What other programs put on the clipboard when somebody copies there, and the Markdown that a note makes of it. */
interface Copied {
  /**
   * Names the case when it fails, since the test hands it to expect.soft as the message.
   */
  from: string
  html?: string
  text?: string
  /**
   * Compared exactly with what the editor stores, so line breaks and signs count.
   */
  markdown: string
}

/**
 * Weight, slant and line are spelled out even for plain text, so that only their values tell bold
 * from normal: 700 against 400.
 */
const docsStyle = (weight: number, slant = 'normal', line = 'none') =>
  `font-size:11pt;font-family:Arial,sans-serif;color:#000000;background-color:transparent;font-weight:${weight};font-style:${slant};font-variant:normal;text-decoration:${line};vertical-align:baseline;white-space:pre;white-space:pre-wrap;`
/**
 * The style goes by position: weight, slant, line. A struck word therefore has to name its slant
 * too, as in docsText('Monday', 400, 'normal', 'line-through').
 */
const docsText = (text: string, ...style: [number?, string?, string?]) =>
  `<span style="${docsStyle(style[0] ?? 400, style[1], style[2])}">${text}</span>`
/**
 * Nothing is put between the texts, so the spaces between words belong to them: 'We ', 'agreed', '
 * on '.
 */
const docsLine = (...texts: string[]) =>
  `<p dir="ltr" style="line-height:1.38;margin-top:0pt;margin-bottom:0pt;">${texts.join('')}</p>`
/**
 * An empty text gives a cell without even a paragraph. In the first sample such a cell becomes a
 * no-break space before the tab, because Markdown can read a line that starts with a tab as code.
 */
const docsCell = (text: string) =>
  `<td style="border-left:solid #000000 1pt;vertical-align:top;padding:5pt;">${text && docsLine(docsText(text))}</td>`

/**
 * No list element is involved: the level stands only in the style, and the sign is ordinary text
 * in a span marked mso-list:Ignore. Level 2 gives a margin of 72.0pt and "level2", and must come
 * out as an indented "- ". Bullets such as '·' and 'o' turn into dashes, while '3.' stays a
 * number.
 */
const wordItem = (level: number, sign: string, text: string) =>
  `<p class=MsoListParagraphCxSpMiddle style='margin-left:${level * 36}.0pt;text-indent:-18.0pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span lang=EN-US style='font-family:Symbol;mso-fareast-font-family:Symbol'><span style='mso-list:Ignore'>${sign}<span style='font:7.0pt "Times New Roman"'>&nbsp;&nbsp;&nbsp;&nbsp;&nbsp; </span></span></span><![endif]><span lang=EN-US>${text}<o:p></o:p></span></p>`

/**
 * Read as Markdown, the first line would be a heading, so the samples expect a fence around the
 * whole.
 */
const PROGRAM = '# comment\ndef total(prices):\n    return sum(prices)'

/**
 * The order is free, as the test empties the note before each sample. A sample may offer HTML,
 * plain text or both. Tables turn into lines with tabs between the cells, so a single column has
 * no tabs, and its empty cell leaves an empty line.
 */
export const CLIPBOARDS: Copied[] = [
  {
    from: 'a document in the browser',
    html: `<meta charset='utf-8'><meta charset="utf-8"><b style="font-weight:normal;" id="docs-internal-guid-1"><h2 dir="ltr" style="line-height:1.38;">${docsText('Launch', 700)}</h2>${docsLine(docsText('We '), docsText('agreed', 700), docsText(' on '), docsText('Friday', 400, 'italic'), docsText(', not '), docsText('Monday', 400, 'normal', 'line-through'))}<div dir="ltr" align="left"><table style="border:none;"><tbody><tr>${docsCell('')}${docsCell('Price')}</tr><tr>${docsCell('Apple')}${docsCell('1.20')}</tr></tbody></table></div></b><br class="Apple-interchange-newline">`,
    markdown: '## Launch\n\nWe **agreed** on *Friday*, not ~~Monday~~\n\n\u00a0\tPrice\nApple\t1.20',
  },
  {
    from: 'a word processor',
    html: `<html xmlns:o="urn:schemas-microsoft-com:office:office"><head><style><!-- p.MsoNormal {margin:0cm;} --></style></head><body lang=EN-US><!--StartFragment--><p class=MsoNormal><b>To do<o:p></o:p></b></p>${wordItem(1, '·', 'First point')}${wordItem(2, 'o', 'Inside')}${wordItem(1, '·', 'Second point')}<p class=MsoNormal>Then<o:p></o:p></p>${wordItem(1, '3.', 'Third')}${wordItem(1, '4.', 'Fourth')}<!--EndFragment--></body></html>`,
    markdown: '**To do**\n- First point\n  - Inside\n- Second point\n\nThen\n3. Third\n4. Fourth',
  },
  {
    from: 'a web page',
    html: `<meta charset='utf-8'><p style="color: rgb(32, 33, 34); font-weight: 400; white-space: normal;">Use <b style="font-weight: bold;">both</b> <a href="https://example.com/a">hands</a></p><table style="font-weight: 400;"><tbody><tr><th style="font-weight: bold;">Name</th><th>Price</th></tr><tr><td>Pear</td><td>2 *</td></tr></tbody></table>`,
    markdown: 'Use **both** [hands](https://example.com/a)\n\nName\tPrice\nPear\t2 *',
  },
  {
    from: 'a column of a spreadsheet',
    html: `<table><tbody>${['Ann', '', 'Ben<br>Weber', '<b>Cy</b>'].map((cell) => `<tr><td style="font-size: 10pt;">${cell}</td></tr>`).join('')}</tbody></table>`,
    markdown: 'Ann\n\nBen\nWeber\n**Cy**',
  },
  {
    from: 'a mail that a table lays out',
    html: '<table><tbody><tr><td><img src="logo.png"></td></tr></tbody></table><table><tbody><tr><td><p>Dear all,</p><p>see you.</p></td></tr><tr><td><div>Ann</div></td></tr></tbody></table>',
    markdown: 'Dear all,\n\nsee you.\n\nAnn',
  },
  {
    from: 'a plain text with a list and paths',
    text: '- `\\\\a\\b` and 5 \\* 3\n- \\\\server\\public, C:\\_old\\.ssh',
    markdown: '- `\\\\a\\b` and 5 * 3\n- \\\\\\\\server\\\\public, C:\\\\\\_old\\\\.ssh',
  },
  {
    from: 'an editor for programs',
    html: `<meta charset='utf-8'><div style="color: #d4d4d4;background-color: #1e1e1e;font-family: 'Droid Sans Mono', monospace;font-weight: normal;font-size: 14px;line-height: 19px;white-space: pre;"><div><span style="color: #6a9955;"># comment</span></div><div><span>def total(prices):</span></div><div><span>    return sum(prices)</span></div></div>`,
    text: PROGRAM,
    markdown: `\`\`\`\n${PROGRAM}\n\`\`\``,
  },
  { from: 'a terminal', text: `${PROGRAM}\n`, markdown: `\`\`\`\n${PROGRAM}\n\`\`\`` },
  { from: 'a terminal’s one line', text: 'rm *.log *.tmp', markdown: 'rm *.log *.tmp' },
]
