/*
 * Issues, mails, checks and ends the links by which members show that they can read an address.
 * sendLink ends the member's earlier links of the same purpose, stores a secret that carries the
 * link and its expiry, and mails the token. verifyLink reads the link back but leaves it valid, so
 * it works only once if the caller runs dropLinks after making its change.
 */
import { findById } from '../../../shared/core/validate.ts'
import { digestLanguage } from '../../../shared/documents/words.ts'
import { type Call, refuse } from '../../call.ts'
import type { Link } from '../../records.ts'
import { issueSecret, verifySecret } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'

/** Single-use links in mails. A new link replaces earlier ones of its purpose. */

export const HOUR_MS = 3_600_000

interface LetterNames {
  shop: string
  /** The inviting member, if known. */
  inviter: string | undefined
}

type Letter = (names: LetterNames) => [subject: string, text: string]

/**
 * The invite and reset texts state their limits, 7 days and one hour, while callers pass the real
 * limit as validMs. A change to either has to be made in both languages and at the caller.
 */
const LETTERS: Readonly<Record<Link['purpose'], Readonly<Record<'en' | 'id', Letter>>>> = {
  invite: {
    en: ({ shop, inviter }) => [
      inviter ? `${inviter} invites you to ${shop}` : `You are invited to ${shop}`,
      `You are to help run ${shop} in Tobrena. Create the password of your account within 7 days:`,
    ],
    id: ({ shop, inviter }) => [
      inviter ? `${inviter} mengundang Anda ke ${shop}` : `Anda diundang ke ${shop}`,
      `Anda diajak ikut mengelola ${shop} di Tobrena. Buat kata sandi akun Anda dalam 7 hari:`,
    ],
  },
  reset: {
    en: ({ shop }) => [
      `A new password for ${shop}`,
      'Choose it within one hour. If you did not ask for it, do nothing:',
    ],
    id: ({ shop }) => [
      `Kata sandi baru untuk ${shop}`,
      'Buat kata sandi baru dalam satu jam. Jika Anda tidak memintanya, abaikan saja email ini:',
    ],
  },
  verify: {
    en: ({ shop }) => [
      `Confirm your address for ${shop}`,
      'You then sign in with it, and renew a forgotten password through it:',
    ],
    id: ({ shop }) => [
      `Konfirmasi alamat email Anda untuk ${shop}`,
      'Setelah itu Anda masuk dengan alamat ini, dan bisa mengganti kata sandi yang terlupa:',
    ],
  },
}

/**
 * Without a purpose this ends all links of the member, as is done once a password is set.
 */
export function dropLinks(shop: Pick<Shop, 'record' | 'secrets'>, staffId: string, purpose?: Link['purpose']): void {
  for (const [name, { link }] of shop.secrets) {
    if (link?.staffId === staffId && (!purpose || link.purpose === purpose)) {
      shop.record({ kind: 'secret', name, secret: null })
    }
  }
}

/** Mails a link that replaces earlier ones. The link appears in the mail only, and never in an answer. */
export function sendLink(
  shop: Shop,
  { baseUrl }: Pick<Call, 'baseUrl'>,
  link: Link,
  {
    validMs,
    language,
    inviter,
  }: { validMs: number; language?: string | null | undefined; inviter?: string | undefined },
): void {
  // Comes before dropLinks, so that a missing base URL leaves the earlier link working.
  if (!baseUrl) refuse(409, 'ACCOUNT_ORIGIN_MISSING', 'The server’s public address is not set')
  dropLinks(shop, link.staffId, link.purpose)
  const token = issueSecret(shop, { kind: 'link', link, expiresAt: shop.now() + validMs })
  // An empty language falls back to the shop's. Whatever isn't 'id' then becomes English: 'fr'
  // gives 'en'.
  const lang = (language || digestLanguage(shop.state)) === 'id' ? 'id' : 'en'
  const [subject, text] = LETTERS[link.purpose][lang]({ shop: shop.state.settings.businessName || 'Tobrena', inviter })
  const address = `${baseUrl}/console/${link.purpose}?${new URLSearchParams({ t: token, lang })}`
  shop.mail({ to: link.email, subject, text: `${text}\n${address}` })
}

/** Asks for confirmation of a member's new address. */
export function sendVerification(shop: Shop, call: Pick<Call, 'baseUrl'>, staffId: string): void {
  const { email = '', language } = findById(shop.state.staff, staffId) ?? {}
  // Without an address or base URL nothing is sent and nothing refused, whereas sendLink itself
  // would answer 409.
  if (email && call.baseUrl)
    sendLink(shop, call, { purpose: 'verify', staffId, email }, { validMs: 24 * HOUR_MS, language })
}

/**
 * Expects the purpose, so that a link for one step can't serve another. A missing expiry counts as
 * 0, and a link is already refused at the very moment it expires.
 */
export function verifyLink(shop: Shop, token: unknown, purpose: unknown): Link {
  const { link, expiresAt = 0 } = verifySecret(shop, token, ['link']) ?? {}
  if (link && link.purpose === purpose && expiresAt > shop.now()) return link
  return refuse(410, 'TOKEN_INVALID', 'This link is no longer valid')
}
