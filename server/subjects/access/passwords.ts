import { randomBytes, scrypt } from 'node:crypto'
import { promisify } from 'node:util'
import { findById, textOrEmpty } from '../../../shared/core/validate.ts'
import { passwordIssue } from '../../../shared/wire/password-rule.ts'
import { type Call, refuse } from '../../call.ts'
import { createGuessCounter } from '../../guess-limit.ts'
import { isEqualSecret } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import { createFairQueue } from './fair-queue.ts'

/** Checks passwords with a slow hash, without blocking other requests. */

const HASH_LENGTH = 32
const runInTurn = createFairQueue()

const hashPassword = (caller: string, password: string, salt: string): Promise<string> =>
  runInTurn(caller, async () => {
    const hash = (await promisify(scrypt)(password, salt, HASH_LENGTH)) as Buffer
    return hash.toString('hex')
  })

/** `caller` is the key in the queue: several checks for one caller don't delay the others. */
export async function isPasswordCorrect(
  shop: Pick<Shop, 'passwords'>,
  caller: string,
  staffId = '',
  typed: unknown,
): Promise<boolean> {
  const { salt = '' } = shop.passwords.get(staffId) ?? {}
  // Unknown accounts take as long, so that timing reveals nothing.
  const hash = await hashPassword(caller, textOrEmpty(typed), salt)
  const stored = shop.passwords.get(staffId)
  return stored !== undefined && stored.salt === salt && isEqualSecret(hash, stored.hash)
}

/**
 * Returns a function that refuses a wrong `currentPassword`. It is asked for again before changes, since a screen may
 * have been left open.
 */
export function createPasswordCheck(shop: Shop, refusal?: Parameters<typeof createGuessCounter>[1]) {
  const countGuess = createGuessCounter(shop.now, refusal)
  return async function assertPassword(staffId: string, { body, network }: Call): Promise<void> {
    const forgive = countGuess(staffId)
    if (!(await isPasswordCorrect(shop, network, staffId, body.currentPassword))) {
      refuse(403, 'ACCOUNT_PASSWORD_INVALID', 'Wrong password')
    }
    forgive()
  }
}

export interface PasswordHash {
  salt: string
  hash: string
}

/** Hashes a new password, with a new salt. Refuses weak ones. */
export async function hashNewPassword(
  shop: Pick<Shop, 'state'>,
  caller: string,
  staffId: string,
  typed: unknown,
): Promise<PasswordHash> {
  const password = textOrEmpty(typed)
  const { id = '', name = '', email = '', phone = '' } = findById(shop.state.staff, staffId) ?? {}
  const issue = passwordIssue(password, [id, name, email, phone ?? ''])
  if (issue === 'ACCOUNT_PASSWORD_COMMON') refuse(400, issue, 'Strangers try this password first')
  if (issue) refuse(400, issue, 'The password must hold 10 to 256 characters')
  const salt = randomBytes(16).toString('hex')
  return { salt, hash: await hashPassword(caller, password, salt) }
}
