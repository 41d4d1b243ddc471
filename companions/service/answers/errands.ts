const oneOf = (words: string): string => `(?:${words.trim().replace(/\s+/g, '|')})`

/** What people go and do, beside the phrases below. */
const VERBS = oneOf(`
  add adjust approve arrange ask bake book bring build buy calculate call cancel change check clarify clean
  collect compare complete confirm contact cook copy create deliver design discuss double-check draft draw drive
  email e-mail empty feed file fill find finish fix follow forward gather get give handle hire inform introduce
  invite look mail make measure meet merge message order organise organize pay pick plan post prepare print
  propose publish put record register remind remove rename repair replace reply report research reserve respond
  restart review rewrite schedule send set share ship sign sort submit take tell test text translate type update
  upload visit wash write`)
const PHRASES =
  '(?:have a (?:look|word)|let (?:\\p{L}+ ){1,3}know|open (?:an?|the) (?:account|case|issue|ticket)|see (?:if|whether|what)|(?:speak|talk) (?:to|with)|work on)'
/** Done as soon as it is said, or no deed at all. */
const NO_ERRAND = `(?:${[
  'add (?:that|one|something)',
  'ask you',
  'call (?:it|this|that)',
  'get (?:going|to work|up|used)',
  'look forward',
  'make (?:it|sense)',
  'put (?:it (?:this|that|another)|you (?:on (?:hold|mute|speaker)|through))',
  'share (?:my|the|your) screen',
  'take (?:your time|that|you|an? (?:break|moment|seat|second|step|while))',
  'talk to you',
  'tell (?:me|us|you)',
].join('|')})`
/** People do these at once, within the talk, unless they name a day. */
export const AT_ONCE = new RegExp(
  `^(?:${[
    'get started',
    'give (?:(?:me|us|you) )?(?:\\w+ )?(?:(?:brief|little|quick|short) )?(?:background|context|examples?|idea|introduction|minutes?|moment|overview|second|summary|update)',
    'give (?:me|us) your (?:address|e-?mail|name|(?:phone )?number)',
    'introduce myself',
    'take (?:(?:about|another|just|only) )?(?:an? (?:day|hour|month|week|year)|[\\w-]+ (?:minutes|hours|days|weeks|months|years))(?! off)',
    '\\p{L}+ yourself',
  ].join('|')})\\b`,
  'iu',
)

/** What people say on the way to the verb. */
export const READY =
  '(?:also |then |just |quickly |definitely |still |first |really |gladly |please |try to |go and |make sure to )*'
/** The verb of something that somebody has to go and do, with what belongs to it. */
export const ERRAND = `(?<task>(?!${NO_ERRAND}\\b)(?:${VERBS}|${PHRASES})\\b.*)`
/** These happen at once, or are a fact; only with a day to do them are they a task. */
export const WORK = `(?<task>${oneOf('install join move open present run show start talk try work')} .*)`
/** For the speaker, and so no question about what is possible. */
export const FAVOUR = `(?<task>${oneOf('bring forward get give send Bring Forward Send')} (?:me|us)\\b.*)`
/** "Can you send files?" asks what is possible, "Can you send the files?" wants them. */
export const ONE_THING = '(?!\\p{L}+ (?!this|us|his|its)\\p{Ll}+s\\b)'
/** What is always so is nobody's next step. */
export const ONCE = `(?!.*\\b(?:${oneOf('every each always usually normally often sometimes twice manually')}|by hand|all the time|at night)\\b)`
