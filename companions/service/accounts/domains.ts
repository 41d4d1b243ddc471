import { refuse } from '../refusal'
import type { Service } from '../service'

/** Mail domains whose addresses say nothing about where their owners work. */
const PUBLIC = new Set(
  `aol.com fastmail.com free.fr gmail.com gmx.at gmx.ch gmx.de gmx.net googlemail.com hey.com hotmail.com icloud.com
  laposte.net libero.it live.com mac.com mail.com mail.ru me.com msn.com naver.com orange.fr outlook.com pm.me
  posteo.de proton.me protonmail.com qq.com t-online.de tutanota.com web.de wp.pl yahoo.co.jp yahoo.com yandex.com
  yandex.ru zoho.com 126.com 163.com`.split(/\s+/),
)

/** The domain that a person shares with their colleagues; null for a personal address. */
export function workDomain(email: string): string | null {
  const domain = email.slice(email.lastIndexOf('@') + 1).toLowerCase()
  return PUBLIC.has(domain) ? null : domain
}

/** What colleagues share is only for who has shown that the address is theirs. */
export const hasProvenAddress = ({ db }: Service, personId: string): boolean =>
  db.get('SELECT 1 FROM person WHERE id = ? AND proven', personId) !== undefined

export function refuseUnproven(service: Service, personId: string): void {
  if (!hasProvenAddress(service, personId))
    refuse('forbidden', 'Nothing has shown yet that the address is yours', { reason: 'email_unproven' })
}

export const refuseDomain = (): never =>
  refuse('forbidden', 'Joining by domain needs an address of that company', { reason: 'domain_mismatch' })

/** "mail-order.example.co.uk" starts a team named "Example". */
export function teamName(domain: string): string {
  const labels = domain.split('.')
  const secondLevel = labels.length > 2 && /^(ac|co|com|edu|gov|net|org)$/.test(labels.at(-2)!)
  return capitalized(labels.at(secondLevel ? -3 : -2) ?? domain)
}

export const capitalized = (name: string): string => name.charAt(0).toUpperCase() + name.slice(1)
