import { domainToASCII } from 'node:url'

/** An address as mail knows it: a domain in other letters has a form in plain ones, "xn--bcher-kva.example". */
export function mailAddress(typed: string): string {
  const address = typed.trim()
  const at = address.lastIndexOf('@') + 1
  const domain = /[^ -~]/.test(address.slice(at)) ? domainToASCII(address.slice(at)) : ''
  return domain ? address.slice(0, at) + domain : address
}
