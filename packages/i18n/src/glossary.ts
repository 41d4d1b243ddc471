/*
 * Keeps the product's terms in one table, built when the module loads, and finds them by id. An
 * entry is made in one of two ways: `kept` for names that stay English, or `term`, which cuts one
 * string at its bars and gives each piece to the language at the same place in `LOCALES`. Both are
 * function declarations, so the table can call them although they stand below it. The lookup map
 * is filled from the finished table and holds the same objects, so the list and the lookup agree.
 */
import { LOCALES, type Locale } from './locales'

/**
 * An entry has either `keepEnglish` or `translations`, depending on the function that made it. The
 * type doesn't enforce this, so code that reads `translations` has to allow for an entry without
 * them.
 */
export interface GlossaryTerm {
  /**
   * Has to be unique. With two entries of one id, the list would show both, but the lookup would
   * find only the later one.
   */
  id: string
  /**
   * For a translated term this is the first piece of its string, so the same text also stands in
   * `translations` under the first of `LOCALES`. For a kept one it can be a description, as in
   * "the five-bar mark".
   */
  en: string
  /** The term stands in Latin letters in every language. */
  keepEnglish?: true
  /** For translators: what the term names, and how not to render it. */
  note?: string
  /**
   * Absent from kept entries. Apple's wordings don't replace anything here: in `settings`, French
   * holds "Paramètres" while `apple` holds "Réglages" beside it.
   */
  translations?: Readonly<Record<Locale, string>>
  /** Where Apple's systems have a wording of their own. */
  apple?: Partial<Record<Locale, string>>
}

export const GLOSSARY_VERSION = 1

/** The approved product terms of every interface language. Change a term here first, then in the catalogs. */
export const GLOSSARY: readonly GlossaryTerm[] = [
  kept('ravvel', 'Ravvel', 'The product. Never translated, transliterated or declined.'),
  kept('listen', 'Listen', 'The read-aloud feature. Build the sentence around the name.'),
  kept('r-mark', 'the five-bar mark', 'The brand mark. Never redrawn, never replaced by a local letter.'),
  kept('ravvel-dev', 'ravvel.app', 'The product’s web domain. Never localised.'),
  term('home', 'Home|Start|Accueil|Inicio|Início|Home|Start|Start|ホーム|홈|首页|首頁', {
    note: 'The sidebar page: the one dashboard.',
  }),
  term('notes', 'Notes|Notizen|Notes|Notas|Notas|Note|Notities|Notatki|メモ|메모|笔记|筆記', {
    note: 'The sidebar page of meeting notes and quick notes.',
  }),
  term(
    'meetings',
    'Meetings|Meetings|Réunions|Reuniones|Reuniões|Riunioni|Vergaderingen|Spotkania|会議|회의|会议|會議',
    {
      note: 'The filter inside Notes.',
    },
  ),
  term(
    'meeting-notes',
    'Meeting notes|Meeting-Notizen|Notes de réunion|Notas de reunión|Notas de reunião|Note della riunione|Vergadernotities|Notatki ze spotkań|会議メモ|회의록|会议纪要|會議紀錄',
    { note: 'Notes written from a recorded meeting.' },
  ),
  term(
    'quick-note',
    'Quick note|Schnellnotiz|Note rapide|Nota rápida|Nota rápida|Nota rapida|Snelle notitie|Szybka notatka|クイックメモ|빠른 메모|快速笔记|快速筆記',
    { note: 'A short note without a meeting around it.' },
  ),
  term(
    'record-meeting',
    'Record meeting|Meeting aufnehmen|Enregistrer une réunion|Grabar reunión|Gravar reunião|Registra riunione|Vergadering opnemen|Nagraj spotkanie|会議を録音|회의 녹음|录制会议|錄製會議',
    { note: 'The button that starts a meeting’s recording.' },
  ),
  term(
    'speak-to-add',
    'Speak to add|Zum Hinzufügen sprechen|Parler pour ajouter|Hablar para agregar|Falar para adicionar|Parla per aggiungere|Spreken om toe te voegen|Mów, aby dodać|話して追加|말해서 추가|说话添加|說話新增',
    { note: 'The control of a quick note that adds what is said.' },
  ),
  term(
    'folders',
    'Folders|Ordner|Dossiers|Carpetas|Pastas|Cartelle|Mappen|Foldery|フォルダ|폴더|文件夹|資料夾',
    {
      note: 'The shared, synced folders in Notes.',
    },
  ),
  term(
    'history',
    'History|Verlauf|Historique|Historial|Histórico|Cronologia|Geschiedenis|Historia|履歴|기록|历史记录|歷史紀錄',
    { note: 'The sidebar page of past dictations.' },
  ),
  term(
    'dictionary',
    'Dictionary|Wörterbuch|Dictionnaire|Diccionario|Dicionário|Dizionario|Woordenboek|Słownik|辞書|사전|词典|辭典',
    { note: 'A plain list of words with their right spelling. Never “Words” or “Names”.' },
  ),
  term(
    'snippets',
    'Snippets|Textbausteine|Extraits|Fragmentos|Trechos|Frammenti|Tekstfragmenten|Fragmenty|スニペット|스니펫|文本片段|文字片段',
    { note: 'Say a short cue, get saved text.' },
  ),
  term('style', 'Style|Stil|Style|Estilo|Estilo|Stile|Stijl|Styl|スタイル|스타일|风格|風格', {
    note: 'How Ravvel writes for the person: a tone for each kind of app.',
  }),
  term(
    'insights',
    'Insights|Statistiken|Statistiques|Estadísticas|Estatísticas|Statistiche|Inzichten|Statystyki|インサイト|인사이트|统计|統計',
    { note: 'The figures on Home that show what dictation is worth.' },
  ),
  term(
    'time-saved',
    'Time saved|Gesparte Zeit|Temps gagné|Tiempo ahorrado|Tempo economizado|Tempo risparmiato|Tijd bespaard|Zaoszczędzony czas|節約した時間|절약한 시간|节省的时间|節省的時間',
    { note: 'Typing time minus talking time. Never zero or negative.' },
  ),
  term(
    'dictation',
    'Dictation|Diktat|Dictée|Dictado|Ditado|Dettatura|Dicteren|Dyktowanie|音声入力|받아쓰기|语音输入|語音輸入',
    { note: 'Goes with “multi-language” or “mixed-language”, never with a named pair of languages.' },
  ),
  term(
    'mixed-language',
    'mixed-language dictation|mehrsprachiges Diktat|dictée multilingue|dictado multilingüe|ditado multilíngue|dettatura multilingue|meertalig dicteren|dyktowanie w wielu językach|多言語の音声入力|다국어 받아쓰기|多语言混合语音输入|多語言混合語音輸入',
    { note: 'Any supported language, mixed mid-sentence, nothing to set. Never “Chinese + English”.' },
  ),
  term(
    'the-bar',
    'the bar|die Leiste|la barre|la barra|a barra|la barra|de balk|pasek|音声入力バー|받아쓰기 바|悬浮条|懸浮列',
    {
      note: 'The floating dictation pill on the desktop.',
    },
  ),
  term(
    'keyboard',
    'Keyboard|Tastatur|Clavier|Teclado|Teclado|Tastiera|Toetsenbord|Klawiatura|キーボード|키보드|键盘|鍵盤',
    { note: 'The product’s own keyboard on phones.' },
  ),
  term(
    'shortcut',
    'Shortcut|Tastenkürzel|Raccourci|Atajo|Atalho|Scorciatoia|Sneltoets|Skrót|ショートカット|단축키|快捷键|快速鍵',
    { note: 'A keyboard shortcut or hotkey.' },
  ),
  term('ask', 'Ask|Fragen|Demander|Preguntar|Perguntar|Chiedi|Vragen|Zapytaj|質問|질문|提问|提問', {
    note: 'The floating window that answers questions about a note.',
  }),
  term(
    'transcript',
    'Transcript|Transkript|Transcription|Transcripción|Transcrição|Trascrizione|Transcript|Transkrypcja|文字起こし|스크립트|转录文本|逐字稿',
    { note: 'The word-for-word text of a meeting.' },
  ),
  term(
    'summary',
    'Summary|Zusammenfassung|Résumé|Resumen|Resumo|Riepilogo|Samenvatting|Podsumowanie|要約|요약|摘要|摘要',
  ),
  term(
    'settings',
    'Settings|Einstellungen|Paramètres|Configuración|Configurações|Impostazioni|Instellingen|Ustawienia|設定|설정|设置|設定',
    { apple: { fr: 'Réglages', es: 'Ajustes', 'pt-BR': 'Ajustes' } },
  ),
  term('language', 'Language|Sprache|Langue|Idioma|Idioma|Lingua|Taal|Język|言語|언어|语言|語言', {
    note: 'Settings › General › Language.',
  }),
  term(
    'system-default',
    'System default|Systemstandard|Langue du système|Idioma del sistema|Idioma do sistema|Lingua di sistema|Systeemtaal|Język systemu|システムの言語|시스템 언어|跟随系统|系統預設',
    { note: 'The first choice of the language picker.' },
  ),
  term(
    'workspace',
    'Workspace|Workspace|Espace de travail|Espacio de trabajo|Espaço de trabalho|Spazio di lavoro|Werkruimte|Obszar roboczy|ワークスペース|워크스페이스|工作区|工作區',
  ),
  term(
    'personal',
    'Personal|Persönlich|Personnel|Personal|Pessoal|Personale|Persoonlijk|Osobisty|個人|개인|个人|個人',
    {
      note: 'The name of the first workspace, made at sign-up.',
    },
  ),
  term(
    'shared-with-team',
    "Shared with team|Mit dem Team geteilt|Partagé avec l'équipe|Compartido con el equipo|Compartilhado com a equipe|Condiviso con il team|Gedeeld met het team|Udostępnione zespołowi|チームと共有中|팀과 공유됨|已与团队共享|已與團隊共用",
  ),
  term(
    'members',
    'Members|Mitglieder|Membres|Miembros|Membros|Membri|Leden|Członkowie|メンバー|멤버|成员|成員',
    {
      note: 'The people of a workspace.',
    },
  ),
  term(
    'sign-in',
    'Sign in|Anmelden|Se connecter|Iniciar sesión|Entrar|Accedi|Inloggen|Zaloguj się|サインイン|로그인|登录|登入',
  ),
  term(
    'sign-out',
    'Sign out|Abmelden|Se déconnecter|Cerrar sesión|Sair|Esci|Uitloggen|Wyloguj się|サインアウト|로그아웃|退出登录|登出',
  ),
  term(
    'install-update',
    'Install update|Update installieren|Installer la mise à jour|Instalar actualización|Instalar atualização|Installa aggiornamento|Update installeren|Zainstaluj aktualizację|アップデートをインストール|업데이트 설치|安装更新|安裝更新',
    { note: 'The update action. Its button never says “Restart”.' },
  ),
  term(
    'update-ready',
    'Update ready|Update bereit|Mise à jour prête|Actualización lista|Atualização pronta|Aggiornamento pronto|Update staat klaar|Aktualizacja gotowa|アップデートの準備完了|업데이트 준비됨|更新已就绪|更新已就緒',
    { note: 'A neutral pill. Never “important” or “urgent”.' },
  ),
  term(
    'open-at-login',
    "Open Ravvel at login|Ravvel bei der Anmeldung öffnen|Ouvrir Ravvel à l'ouverture de session|Abrir Ravvel al iniciar sesión|Abrir o Ravvel ao fazer login|Apri Ravvel all'accesso|Ravvel openen bij inloggen|Otwieraj Ravvel po zalogowaniu|ログイン時にRavvelを開く|로그인 시 Ravvel 열기|登录时打开 Ravvel|登入時開啟 Ravvel",
    { note: 'The switch in Settings.' },
  ),
]

/**
 * Has to stand below `GLOSSARY`, which can't be read before it is initialised.
 */
const termsById = new Map(GLOSSARY.map((entry) => [entry.id, entry]))

/**
 * The id must match exactly, capitals included; an unknown one gives undefined, which the caller
 * has to handle.
 */
export function glossaryTerm(id: string): GlossaryTerm | undefined {
  return termsById.get(id)
}

/**
 * The note is required here, unlike in `term`, and there is no parameter for translations or
 * Apple's wordings.
 */
function kept(id: string, en: string, note: string): GlossaryTerm {
  return { id, en, keepEnglish: true, note }
}

/** `words` holds the term in every interface language, in the order of `LOCALES`. */
function term(id: string, words: string, more: Pick<GlossaryTerm, 'note' | 'apple'> = {}): GlossaryTerm {
  // Pieces aren't trimmed, so a space beside a bar would become part of the term, and a term can't
  // contain a bar itself. Equal words have to be repeated: `summary` ends in "摘要|摘要" because both
  // Chinese places must be filled.
  const inOrder = words.split('|')
  // Only the position ties a word to its language: in `home`, piece 0 is "Home" and piece 2,
  // "Accueil", goes to the third of `LOCALES`. Reordering or inserting a locale therefore means
  // changing every string in the same way. A string with too few pieces leaves the last languages
  // undefined, and surplus pieces are dropped; the cast below keeps the compiler from noticing
  // either.
  const translations = Object.fromEntries(LOCALES.map((locale, place) => [locale, inOrder[place]]))
  // Splitting by a bar gives at least one piece, even for an empty string, so `inOrder[0]` exists.
  // `more` may only carry `note` and `apple`, so spreading it last can't overwrite the fields
  // before it; when it is left out, as for `summary`, the entry has neither key.
  return { id, en: inOrder[0]!, translations: translations as Record<Locale, string>, ...more }
}
