import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'

/** Stands in for the mail service: what would be sent is written down instead. */

export interface Mail {
  to: string
  subject: string
  text: string
}

export type SendMail = (mail: Mail) => void

/** The mails of a shop stand beside its journal. */
export const mailsOf = (journal: string): string => `${journal}.mail`

/** One file for all mails, readable by whoever runs the server alone: their links open accounts. */
export function fileMail(path: string): SendMail {
  return ({ to, subject, text }) => {
    mkdirSync(dirname(path), { recursive: true })
    appendFileSync(path, `To: ${to}\nSubject: ${subject}\n\n${text}\n\n---\n`, { mode: 0o600 })
    console.log(`\n  A mail for ${to} was written to ${path}\n`)
  }
}
