/*
 * Decides by fixed word lists whether a term is too ordinary to keep in a dictionary, and whether
 * a learned entry is junk. Both checks first bring the text into one form, trimmed, lowercase and
 * with single blanks, because the lists hold lowercase terms and are searched by exact match. A
 * term is blocked when it is empty, has only digits and punctuation, stands in a list, or splits
 * into two or more ordinary parts. The check for junk parses the entry, looks in a short list of
 * its own, and falls back on the first check unless the entry is a correction.
 */
import { parseDictionaryEntry } from '../../shared/library'

/** One term a comma; blanks and line breaks around them don't count. */
const terms = (text: string): ReadonlySet<string> => new Set(text.split(',').map((term) => term.trim()))

/**
 * New entries must be lowercase, or a lowercased term won't match them. '2fa' has to be listed,
 * since its letters keep it from passing as a number.
 */
const BLOCKED_ACRONYMS = terms(`
  ai, api, apis, ui, ux, cli, ssh, http, https, html, css, js, ts, json, yaml, xml, csv, sql, nosql, sdk, oauth, pr, prs,
  vpn, url, urls, uri, pdf, llm, llms, cpu, gpu, ram, rom, ssd, os, ios, ipados, macos, tvos, watchos, ceo, cto, cfo, coo,
  cpo, vp, vc, qa, qe, pm, em, swe, sre, hr, it, roi, kpi, okr, sla, b2b, b2c, saas, aws, gcp, cdn, dns, tls, ssl, tcp,
  udp, ip, ci, cd, ide, gui, dom, rest, grpc, jwt, sso, mfa, 2fa, otp, sms, mms, rcs, tts, asr, stt, nlp, ml, rl, rag,
  mcp, npm, git, wip, eta, fyi, asap, tbd, tba, faq, eod, ooo, pto, wfh, lgtm, imo, tbh, btw, dm, dms, id, ids, db, dbs,
  vm, vms, k8s, us, usa, uk, eu, un, usd, eur, gbp, cny, jpy`)

/**
 * Names of several words match only as a whole, so 'google docs' needs its entry: 'docs' alone is
 * in no list. 'google chrome update' needs none, because 'google', 'chrome' and 'update' are each
 * blocked and the term is also judged word by word.
 */
const BLOCKED_BRANDS = terms(`
  github, gitlab, bitbucket, apple, apple app store, app store, google, google play, google play store,
  google play stores, google docs, google drive, google maps, google meet, google chrome, chrome, safari, firefox, slack,
  zoom, testflight, expressvpn, nordvpn, meta, facebook, instagram, threads, openai, chatgpt, anthropic, claude, gemini,
  cloudflare, cloudflare workers, wechat, whatsapp, imessage, facetime, iphone, ipad, mac, macbook, imac, airpods,
  apple watch, xcode, vs code, vscode, visual studio code, microsoft, windows, office, teams, outlook, excel, word,
  powerpoint, azure, amazon, netflix, spotify, youtube, twitter, linkedin, reddit, discord, telegram, signal, notion,
  figma, linear, jira, confluence, stripe, vercel, docker, kubernetes, linux, ubuntu, android, python, javascript,
  typescript, swift, rust, golang, java, react, nextjs, next.js, node, nodejs, node.js, postgres, postgresql, mysql,
  sqlite, redis, mongodb, uber, airbnb, tiktok, weibo, alipay, taobao, feishu, lark, dingtalk, kakaotalk`)

/**
 * This and the lists down to the nouns stay plain text, without a comma at either end, until they
 * are joined into one set.
 */
const FUNCTION_WORDS = `
  a, an, the, and, or, but, nor, so, yet, if, because, while, although, of, in, on, at, by, for, from, to, with, without,
  into, onto, about, over, under, after, before, between, through, during, against, until, since, as, up, down, out, off,
  am, is, are, was, were, be, been, being, have, has, had, having, do, does, did, doing, done, can, could, will, would,
  shall, should, may, might, must, not, no, yes, yeah, ok, okay, sure, i, you, he, she, it, we, they, me, him, her, us,
  them, my, your, his, its, our, their, mine, yours, ours, theirs, this, that, these, those, who, whom, whose, which,
  what, when, where, why, how, all, any, both, each, every, few, many, more, most, much, other, some, such, than, then,
  there, here, very, too, also, just, only, really, however, maybe, probably, actually, basically, literally`

const LANGUAGES = `
  english, chinese, japanese, korean, french, spanish, german, italian, portuguese, russian, arabic, hindi, mandarin,
  cantonese, american, british, european, asian`

const DAYS_AND_MONTHS = `
  monday, tuesday, wednesday, thursday, friday, saturday, sunday, january, february, march, april, june, july, august,
  september, october, november, december`

/**
 * Prefixes such as 'pre' and 'cross' stand here too, which blocks them as terms of their own and
 * not just as parts of a longer one.
 */
const ADJECTIVES = `
  good, bad, great, nice, new, old, big, small, large, little, long, short, high, low, early, late, fast, slow, easy, hard,
  simple, quick, right, wrong, next, last, first, second, final, same, different, best, better, worse, full, empty, open,
  closed, ready, busy, free, local, remote, global, public, private, shared, custom, default, current, recent, real, whole,
  main, important, auto, manual, double, single, multi, pre, post, sub, non, self, cross, super, reverse`

const VERBS = `
  send, sent, sending, get, got, getting, make, made, making, go, going, gone, went, come, came, coming, take, took, taking,
  give, gave, giving, see, saw, seen, look, looking, know, knew, known, think, thought, want, wanted, need, needed, use,
  used, using, try, tried, trying, ask, asked, asking, tell, told, say, said, saying, talk, talking, call, called, calling,
  write, wrote, written, writing, read, reading, check, checked, checking, fix, fixed, fixing, add, added, adding, remove,
  removed, change, changed, changing, update, updated, updating, approve, approved, review, reviewed, reviewing, deploy,
  deployed, deploying, launch, launched, launching, merge, merged, merging, commit, committed, push, pushed, pull, pulled,
  build, built, building, run, running, test, tested, testing, start, started, starting, stop, stopped, finish, finished,
  paste, pasted, copy, copied, save, saved, delete, deleted, close, share, sharing, invite, invited, schedule, scheduled,
  join, joined, meet, met, work, worked, working, help, let, put, keep, show, follow, wait, leave, buy, pay, play, played`

const NOUNS = `
  store, app, apps, user, users, question, questions, answer, engineer, engineers, designer, manager, customer, client,
  channel, channels, email, emails, message, messages, meeting, meetings, note, notes, file, files, folder, document,
  bug, bugs, issue, issues, task, tasks, project, projects, product, team, company, office, plan, idea, list, thing,
  things, way, part, point, reason, example, day, days, week, weeks, month, months, year, years, hour, hours, minute,
  minutes, time, date, morning, afternoon, evening, night, today, tomorrow, yesterday, people, person, man, woman, friend,
  data, model, models, prompt, prompts, server, servers, feature, features, screen, page, pages, link, links, button,
  website, phone, computer, settings, setting, account, accounts, profile, workspace, dictionary, snippet, snippets, style,
  voice, keyboard, dictation, recording, audio, video, speech, transcript, text, sentence, format, error, errors, warning,
  branch, repo, code, version, release, design, report, number, name, address, price, order, ticket, todo, agent, tool`

/**
 * The comma of the join keeps the last word of one list apart from the first of the next; without
 * it, 'literally' and 'english' would become one term that matches nothing. Chinese terms are
 * found only as whole entries when no hyphen or blank divides them: '没问题' is listed and blocked,
 * '北京' isn't listed and passes.
 */
const BLOCKED_COMMON_WORDS = terms(
  [
    FUNCTION_WORDS,
    LANGUAGES,
    DAYS_AND_MONTHS,
    ADJECTIVES,
    VERBS,
    NOUNS,
    'to-do, auto-edited, double-check, pre-approved, preapproved',
    'hello, hey, hi, thanks, thank, please, sorry, flight, express',
    'one, two, three, four, five, six, seven, eight, nine, ten',
    '的, 地, 得, 了, 吗, 呢, 吧, 啊, 嗯, 呃, 哦, 呀, 好, 好的, 我们, 你们, 他们, 这个, 那个, 什么, 怎么, 可以, 没有, 不是',
    '就是, 然后, 因为, 所以, 如果, 但是, 没问题, 谢谢, 你好, 再见, 中文, 英文, 英语, 汉语, 微信, 苹果, 谷歌, 明天, 今天',
    '昨天, 晚上, 早上, 下午, 上午',
  ].join(','),
)

/**
 * A word that stands only here counts as ordinary just beside another ordinary part. 'platform'
 * alone may stand in a dictionary, but 'cross-platform' is blocked. The same goes for parts
 * divided by blanks.
 */
const COMMON_HYPHEN_PARTS = terms(`
  auto, pre, post, re, non, un, sub, co, semi, multi, self, cross, over, under, anti, super, micro, macro, inter, intra,
  trans, mid, ex, bi, tri, in, out, up, down, on, off, to, do, by, at, of, for, end, date, level, term, source, platform,
  founder, agent, sensitive, friendly, based, driven, facing, side, wide, proof, safe, aware, specific, related, like,
  line, step, click, tap, shot, pass, back, follow, sign, opt, well, known, correction`)

/**
 * Whole entries, compared in normalised form. 'reverse engineer anything' has to be listed, since
 * 'anything' is in no other list and the word-by-word check would let the entry through.
 */
const LEGACY_LEARNED_JUNK_WORDS = terms(`
  ai, api, cli, ui, ssh, oauth, github, apple app store, google play stores, ask user question, expressvpn, chinese, an,
  to-do, testflight, pr, auto-edited, double-check, pre-approved, site reliability alerts slack,
  reverse engineer anything, rea`)

/**
 * Anchored at both ends, so a single letter is enough to fail: '2,500.00 $' matches, '2fa'
 * doesn't.
 */
const NUMERIC_OR_PUNCT_RE = /^[\d\s.,$%+\-/:()!?'"~#^*_=@]+$/

/**
 * Expects a term that has been through normal; capitals or double blanks would find nothing.
 */
const isBlocked = (term: string): boolean =>
  BLOCKED_ACRONYMS.has(term) || BLOCKED_BRANDS.has(term) || BLOCKED_COMMON_WORDS.has(term)

const isOrdinaryPart = (part: string): boolean => isBlocked(part) || COMMON_HYPHEN_PARTS.has(part)

/**
 * Asks for at least two parts, because splitting a single word gives that word as its only part;
 * without this, 'platform' alone would be blocked.
 */
const allOrdinary = (parts: string[]): boolean => parts.length >= 2 && parts.every(isOrdinaryPart)

/**
 * Folding runs of blanks into one lets ' Google  Docs ' match 'google docs', and leaves no empty
 * part when a longer term is split at its blanks.
 */
const normal = (text: string): string => text.trim().replace(/\s+/g, ' ').toLowerCase()

/** Whether everybody knows how to spell the term, so that a dictionary needn't hold it. */
export function isBlockedDictionaryTerm(text: string): boolean {
  const term = normal(text)
  if (!term || NUMERIC_OR_PUNCT_RE.test(term) || isBlocked(term)) return true
  // The two splits are tried separately and not mixed. 'follow-up' is blocked by the first as
  // 'follow' and 'up', 'send the file' by the second. 'follow-up call' is blocked by neither,
  // since 'up call' and 'follow-up' are in no list. Dropping empty parts keeps a leading or
  // doubled hyphen from spoiling the match.
  return allOrdinary(term.split('-').filter(Boolean)) || allOrdinary(term.split(' '))
}

/** Whether an entry is one that an earlier version learned without reason. */
export function isLegacyLearnedJunk(text: string): boolean {
  const entry = parseDictionaryEntry(normal(text))
  // A correction is judged by its right side and by the short list alone. 'Jon → API' is junk,
  // while 'Jon → send' is kept although 'send' is a blocked term.
  if (entry.isCorrection) return LEGACY_LEARNED_JUNK_WORDS.has(entry.right)
  // The empty term is ruled out because isBlockedDictionaryTerm answers true for it, and an empty
  // entry doesn't count as junk.
  return (
    LEGACY_LEARNED_JUNK_WORDS.has(entry.term) || (entry.term !== '' && isBlockedDictionaryTerm(entry.term))
  )
}
