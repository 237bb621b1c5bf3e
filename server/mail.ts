import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'

/** Writes mails to a file, in place of a mail service. */

export interface Mail {
  to: string
  subject: string
  text: string
}

export type SendMail = (mail: Mail) => void

export const mailPath = (shopFile: string): string => `${shopFile}.mail`

/** Only the server's own user can read the file, since links in mails open accounts. */
export function createFileMailer(path: string): SendMail {
  return ({ to, subject, text }) => {
    mkdirSync(dirname(path), { recursive: true })
    appendFileSync(path, `To: ${to}\nSubject: ${subject}\n\n${text}\n\n---\n`, { mode: 0o600 })
    console.log(`\n  A mail for ${to} was written to ${path}\n`)
  }
}
