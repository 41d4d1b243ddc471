/**
 * Words with which people begin their sentences, and that are no names: "Roma", "Microsoft" and "Chiara" are. A word
 * that is missing keeps its capital, which is never wrong.
 */
const BEGINNINGS: Record<string, string> = {
  es: `a además ahora al algo alguien antes aquí así aunque ayer bien buenas bueno cada claro como con creo cuando
    cuándo cuánto cómo de del desde después donde dónde e el ella ellos en entonces era eres es esa ese eso esta
    este esto estos estoy está están fue gracias ha hace hasta hay he hola hoy la las le llego lo los luego mañana
    me mejor mi mis muy más nada nadie ni no nos nosotros nunca o para perdona pero por porque puede puedes puedo
    que quien quiero quién qué se si siempre sin sobre solo son soy su sí también te tenemos tengo tiene tienes toda
    todas todavía todo todos tu tú un una usted va vamos vas vengo viene vienes voy y ya yo`,
  fr: `ai après as au aucun aucune aujourd aussi avant avec bien bon bonjour bonne c ce cela ces cet cette chaque chez
    comme comment d dans de demain depuis des donc du elle elles en encore ensuite es est et hier il ils j je l la
    le les leur ma maintenant mais merci mes moi mon même n ne non nos notre nous on ou oui où par parce pas pendant
    peu peut peux pour pourquoi puis qu quand que quel quelle qui quoi rien s sa salut sans se ses si sinon son sont
    sur ta tes toi ton tous tout toute toutes trop très tu un une va vas viens voici voilà vos votre vous y à ça`,
  it: `a adesso ai al alla allora anche ancora arrivo bene c certo che chi ci ciao ciò come con cosa così da dal dalla
    dei del della devo di domani dopo dov dove due e ecco era forse già gli grazie ha hai hanno ho i ieri il in io l
    la le lei lo loro lui lì ma meglio mi mio molto nel nella nessuno no noi non nostro o oggi ogni ok ora per
    perché perciò però poi posso potete prima puoi può qua qual quale quando quanto quella quello questa questo qui
    quindi scusa se sei sempre senza si siamo solo sono sta stai stasera sto su sul sì ti tra tu tutti tutto un una
    va vado vai vengo vi viene vieni voglio voi vuoi è`,
  nl: `aan al alle alles als altijd anders ben bent bij bijvoorbeeld daar daarna dan dank dat de deze die dit door dus
    een eerst elk elke er ga gaan gaat geen goed haar had heb hebben hebt heeft heel het hier hij hoe hoi iedereen
    iets ik in is ja je jij jullie kan kom komt kun kunnen maar mag met mijn misschien moet moeten morgen na naar
    nee niemand niet niets nog nu of om omdat onder ons onze ook op over sorry straks te tot u uit van vanavond
    vandaag veel volgens voor waar waarom wanneer want waren was wat we welke wie wij ze zie zij zijn zo zonder`,
  pl: `a albo ale bardzo bez bo by był była było będzie będę chcesz chcę chyba ci co coś czemu cześć czy dla dlaczego
    do dobra dobrze dzisiaj dzięki dziękuję dziś gdy gdzie hej i ich idziesz idę ile ja jak jaki jednak jest jestem
    jesteś jeszcze jeśli jutro już każdy kiedy kto która który lub ma mam mamy masz mi mogę moja moje może możesz
    można musimy muszę my mój na nad nic nie niech nigdy nikt no o od on ona one oni po pod potem proszę przed przez
    przy później są ta tak także tam te ten teraz też to trzeba tu twoja twój ty tyle tylko u w wczoraj we więc
    więcej wszyscy wszystkie wszystko wy z za zaraz zawsze ze znowu żaden że żeby`,
  pt: `a acho agora ainda alguém ali amanhã antes ao aos apenas aqui as assim até bem boa bom cada chego claro com como
    da das de depois desculpa do dos e ela elas ele eles em então era essa esse esta estamos este estou está estão
    eu foi hoje há isso isto já logo lá mais mas me mesmo meu minha muito na nada nas nem ninguém no nos nossa nosso
    nunca não nós o obrigada obrigado oi olá onde ontem os ou para pela pelo pode podemos podes por porque posso pra
    qual qualquer quando quanto que quem quer quero se sem sempre ser seu sim sobre somos sou sua são só talvez
    também te tem temos tenho tens teu toda todas todo todos tu tua tudo um uma vai vamos vem venho você vocês vou
    às é`,
}

/**
 * Built once when the module loads, so that each check costs two lookups instead of a search
 * through a long string. The lists are wrapped over several indented lines, which is why they are
 * split at any run of blanks: a split at single spaces would leave line breaks inside words and
 * put empty strings into the sets. No list begins or ends with a blank, so no set contains the
 * empty string, and a sentence that starts with a mark such as "¿" finds nothing under its empty
 * first word.
 */
const words = new Map(
  Object.entries(BEGINNINGS).map(([language, list]) => [language, new Set(list.split(/\s+/))]),
)

/** Whether a sentence of such a language may begin small: "C'est", but neither "Claire" nor "L'Italie". */
export function beginsSmall(sentence: string, language: string): boolean {
  // Everything that is no letter separates words, so an apostrophe does, too: "C'est bon" gives
  // "C" and "est", "L'Italie" gives "L" and "Italie". Only the first two pieces matter. The second
  // is undefined when the sentence is a single word without any mark, and empty when only a mark
  // follows, as in "Bien."; neither counts as the capital of a name.
  const [word = '', next] = sentence.split(/[^\p{L}]+/u, 2)
  // "El Salvador", "Los Ángeles"
  const isNamed = next !== undefined && /^\p{Lu}/u.test(next)
  // Only the first letter is made small before the lookup, so "Ayer llamó" is found as "ayer",
  // while an Italian "AI" becomes "aI" and misses the listed "ai", which keeps abbreviations as
  // they are. A capital in the second word decides first: "El partido" may begin small, "El
  // Salvador" may not, although both start with a listed word. A language without a list, such as
  // "en" or "de", has no set and gives false, so its capitals stay.
  return !isNamed && (words.get(language)?.has(word.charAt(0).toLowerCase() + word.slice(1)) ?? false)
}
