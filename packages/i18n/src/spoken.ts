/** The languages that people can dictate in, whatever the language of the interface. */
export interface DictationLanguage {
  /**
   * The key for dictationLanguage, unique in the list. It carries no region or script: "pt" and
   * "zh" here, where the interface has "pt-BR" and "zh-Hans".
   */
  code: string
  /**
   * The English name, by which the list is sorted.
   */
  name: string
  nativeName: string
  /** "works, polish weaker": what is said is recognised well, but the polished text is weaker. */
  grade: 'great' | 'good' | 'works, polish weaker'
  /** Advice to the person. */
  note?: string
}

/** When the grades were last checked, and the models that they were measured with. */
export const DICTATION_GRADES = {
  verifiedAt: '2026-12-08',
  asrModel: 'stt-rt-v6',
  asrAsyncModel: 'stt-async-v6',
  polishModel: 'qwen/qwen3.8-27b',
  polishBackupModel: '@cf/google/gemma-4-26b-a4b-it',
  count: 63,
  /** Pairs that were checked to mix within one dictation. */
  mixedPairsVerified: ['es+en', 'ja+en', 'hi+en', 'fr+de', 'zh+en'],
} as const

/**
 * Kept in the order of the English names, with as many entries as DICTATION_GRADES.count; a test
 * checks both, along with the number of entries per grade. A new language therefore changes the
 * count and that test too. The helpers further down can be called here because function
 * declarations are hoisted; as const arrow functions they would fail when the module loads.
 */
export const DICTATION_LANGUAGES: readonly DictationLanguage[] = [
  great('af', 'Afrikaans', 'Afrikaans'),
  great('sq', 'Albanian', 'Shqip'),
  great('ar', 'Arabic', 'العربية'),
  great('az', 'Azerbaijani', 'Azərbaycanca'),
  great('eu', 'Basque', 'Euskara'),
  {
    code: 'be',
    name: 'Belarusian',
    nativeName: 'Беларуская',
    grade: 'works, polish weaker',
    note: 'Select Belarusian in Settings for best results; auto-detect can hear Russian.',
  },
  great('bn', 'Bengali', 'বাংলা'),
  good('bs', 'Bosnian', 'Bosanski'),
  great('bg', 'Bulgarian', 'Български'),
  great('ca', 'Catalan', 'Català'),
  great('zh', 'Chinese', '中文'),
  good('hr', 'Croatian', 'Hrvatski'),
  good('cs', 'Czech', 'Čeština'),
  great('da', 'Danish', 'Dansk'),
  great('nl', 'Dutch', 'Nederlands'),
  great('en', 'English', 'English'),
  great('et', 'Estonian', 'Eesti'),
  great('fi', 'Finnish', 'Suomi'),
  great('fr', 'French', 'Français'),
  great('gl', 'Galician', 'Galego'),
  great('de', 'German', 'Deutsch'),
  great('el', 'Greek', 'Ελληνικά'),
  good('gu', 'Gujarati', 'ગુજરાતી'),
  great('he', 'Hebrew', 'עברית'),
  good('hi', 'Hindi', 'हिन्दी'),
  good('hu', 'Hungarian', 'Magyar'),
  great('is', 'Icelandic', 'Íslenska'),
  great('id', 'Indonesian', 'Bahasa Indonesia'),
  great('it', 'Italian', 'Italiano'),
  great('ja', 'Japanese', '日本語'),
  great('kn', 'Kannada', 'ಕನ್ನಡ'),
  great('kk', 'Kazakh', 'Қазақша'),
  great('ko', 'Korean', '한국어'),
  great('lv', 'Latvian', 'Latviešu'),
  great('lt', 'Lithuanian', 'Lietuvių'),
  great('mk', 'Macedonian', 'Македонски'),
  great('ms', 'Malay', 'Bahasa Melayu'),
  great('ml', 'Malayalam', 'മലയാളം'),
  great('mr', 'Marathi', 'मराठी'),
  good('no', 'Norwegian', 'Norsk'),
  good('fa', 'Persian', 'فارسی'),
  great('pl', 'Polish', 'Polski'),
  great('pt', 'Portuguese', 'Português'),
  good('pa', 'Punjabi', 'ਪੰਜਾਬੀ'),
  great('ro', 'Romanian', 'Română'),
  great('ru', 'Russian', 'Русский'),
  good('sr', 'Serbian', 'Српски'),
  great('sk', 'Slovak', 'Slovenčina'),
  great('sl', 'Slovenian', 'Slovenščina'),
  great('es', 'Spanish', 'Español'),
  great('su', 'Sundanese', 'Basa Sunda'),
  great('sw', 'Swahili', 'Kiswahili'),
  great('sv', 'Swedish', 'Svenska'),
  great('tl', 'Tagalog', 'Tagalog'),
  great('ta', 'Tamil', 'தமிழ்'),
  great('te', 'Telugu', 'తెలుగు'),
  great('th', 'Thai', 'ไทย'),
  great('tr', 'Turkish', 'Türkçe'),
  great('uk', 'Ukrainian', 'Українська'),
  great('ur', 'Urdu', 'اردو'),
  great('uz', 'Uzbek', 'Oʻzbekcha'),
  great('vi', 'Vietnamese', 'Tiếng Việt'),
  great('cy', 'Welsh', 'Cymraeg'),
]

/**
 * Built once from the finished list, so it has to stand below it. If two entries shared a code,
 * the later one would win here while both stayed in the list.
 */
const languagesByCode = new Map(DICTATION_LANGUAGES.map((language) => [language.code, language]))

/**
 * Looks for the exact code, without trimming, changing case or dropping a region: "pt" is found,
 * "pt-BR" and "PT" give undefined. A caller with a full language tag has to cut it down first.
 */
export function dictationLanguage(code: string): DictationLanguage | undefined {
  return languagesByCode.get(code)
}

/**
 * Sets no note. An entry that needs one, or the weakest grade, is written out as an object in the
 * list, as Belarusian is.
 */
function great(code: string, name: string, nativeName: string): DictationLanguage {
  return { code, name, nativeName, grade: 'great' }
}

/**
 * Differs from great in the grade alone, so regrading a language means calling the other helper.
 */
function good(code: string, name: string, nativeName: string): DictationLanguage {
  return { code, name, nativeName, grade: 'good' }
}
