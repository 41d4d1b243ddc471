/**
 * Words with which people begin their sentences, and that are no names: "Roma", "Microsoft" and "Chiara" are. A word
 * that is missing keeps its capital, which is never wrong.
 */
const BEGINNINGS: Record<string, string> = {
  es: `a ahora al algo alguien antes aquí ayer buenas bueno claro como con creo cuando cuándo cuánto cómo de del desde
    después dónde e el ella ellos en entonces era eres es esa ese eso esta está están este esto estoy gracias ha hace
    hasta hay he hola hoy la las le llego lo los luego mañana me mi mis muy más nada nadie ni no nos nosotros o para pero
    perdona por porque puede puedes puedo que quiero quién qué se sí si siempre sin sobre solo son soy su también te
    tenemos tengo tiene tienes todas todavía todo todos tu tú un una usted va vamos vas vengo viene vienes voy y ya yo`,
  fr: `à après au aujourd aussi avec avant bien bon bonjour bonne c ce ces cet cette chez comme comment d dans de demain
    des donc du elle elles en encore ensuite es est et hier il ils j je l la le les leur ma mais maintenant merci mes moi
    mon même n ne non nos notre nous on ou où oui par parce pas pendant peut peux pour pourquoi puis quand que quel quelle
    qu qui quoi s sa salut sans se ses si son sont sur sinon ta tes toi ton tous tout toute trop très tu un une va vas
    viens voilà vos votre vous y ça`,
  it: `a adesso ai al alla allora anche ancora arrivo c certo che chi ci ciao come con cosa così da dal dalla dei del della
    devo di domani dopo dov dove e è era forse già gli grazie ha hai hanno ho i ieri il in io l la le lei lo loro lui ma
    mi mio molto nel nella nessuno no noi non nostro o oggi ok ora per perché perciò però poi posso potete prima puoi può
    qual quale quando quanto quella quello questa questo qui scusa se sei sempre senza si sì sono sta stai stasera sto su
    sul tra tu tutti tutto un una va vado vai vengo vieni viene voglio voi vuoi`,
  nl: `aan al alle alles als altijd ben bent bij daar dan dank dat de deze die dit dus een er ga gaan gaat geen goed haar had
    heb hebben hebt heeft heel het hier hij hoe hoi iedereen ik in is ja je jij jullie kan kom komt kun kunnen maar mag
    met mijn misschien moet moeten morgen na naar nee niemand niet niets nog nu of om omdat onder ons onze ook op over
    sorry straks te tot u uit van vanavond vandaag veel volgens voor waar waarom wanneer want waren was wat we welke wie
    wij ze zie zij zijn zo`,
  pl: `a ale albo bardzo bez bo był była było będzie będę chcesz chcę chyba ci co coś cześć czy czemu dla dlaczego do dobra
    dobrze dziś dzisiaj dziękuję dzięki gdy gdzie hej i ich idę idziesz ile ja jak jaki jeszcze jeśli jest jestem jesteś
    jestem jutro już kiedy kto która który lub ma mam mamy masz mi moja moje może możesz mogę musimy muszę my mój na nad
    nic nie nigdy nikt niech no o od on ona one oni po pod potem później przed przez przy są tak także tam te ten teraz
    też to trzeba tu twoja twój ty tylko u w wczoraj we więc wszyscy wszystko wy z za zaraz zawsze ze żaden że żeby`,
  pt: `a acho agora ainda alguém ali amanhã antes ao aos aqui as até bom boa chego claro com como da das de depois desculpa
    do dos e é ela elas ele eles em então era essa esse esta estamos está estão este estou eu foi há hoje isso já lá logo
    mais mas me meu minha muito na nada não nas nem ninguém no nos nossa nosso nós o obrigada obrigado oi olá onde ontem os
    ou para pela pelo pode podemos podes por porque posso pra qual quando quanto que quem quer quero se sem sempre ser seu
    sim sobre só somos sou sua também te tem temos tenho tens teu toda todas todo todos tu tudo tua um uma vai vamos vem
    venho você vocês vou`,
}

const words = new Map(
  Object.entries(BEGINNINGS).map(([language, list]) => [language, new Set(list.split(/\s+/))]),
)

/** Whether a sentence of such a language may begin small: "C'est", but neither "Claire" nor "L'Italie". */
export function beginsSmall(sentence: string, language: string): boolean {
  const [word = '', next] = sentence.split(/[^\p{L}]+/u, 2)
  // "El Salvador", "Los Ángeles"
  const isNamed = next !== undefined && /^\p{Lu}/u.test(next)
  return !isNamed && (words.get(language)?.has(word.charAt(0).toLowerCase() + word.slice(1)) ?? false)
}
