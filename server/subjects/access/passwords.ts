import { randomBytes, scrypt } from 'node:crypto'
import { promisify } from 'node:util'
import { findById } from '../../../shared/core/validate.ts'
import { passwordIssue } from '../../../shared/wire/password-rule.ts'
import { type Call, refuse } from '../../call.ts'
import { createCount } from '../../guesses.ts'
import { sameText } from '../../secrets.ts'
import type { Shop } from '../../shop.ts'
import { createFairTurns } from './turns.ts'

/** Passwords are slow to prove, so that nobody tries many. Others go on selling meanwhile. */

const LENGTH = 32
const takeTurn = createFairTurns()

const hashOf = (caller: string, password: string, salt: string): Promise<string> =>
  takeTurn(caller, async () => {
    const hash = (await promisify(scrypt)(password, salt, LENGTH)) as Buffer
    return hash.toString('hex')
  })

/** `caller` is who waits for it: several of one don't hold up another. */
export async function provesPassword(
  shop: Pick<Shop, 'passwords'>,
  caller: string,
  staffId = '',
  typed: unknown,
): Promise<boolean> {
  const { salt = '' } = shop.passwords.get(staffId) ?? {}
  // An unknown account takes as long to refuse as a known one.
  const hash = await hashOf(caller, String(typed ?? ''), salt)
  const stored = shop.passwords.get(staffId)
  return stored !== undefined && stored.salt === salt && sameText(hash, stored.hash)
}

/** Who changes an account types its password once more: others may sit at a screen that was left open. */
export function createPasswordCheck(shop: Shop, refusal?: Parameters<typeof createCount>[1]) {
  const count = createCount(shop.now, refusal)
  return async function assertPassword(staffId: string, { body, caller }: Call): Promise<void> {
    const forgive = count(staffId)
    if (!(await provesPassword(shop, caller, staffId, body.currentPassword))) {
      refuse(403, 'ACCOUNT_PASSWORD_INVALID', 'Wrong password')
    }
    forgive()
  }
}

export interface NewPassword {
  salt: string
  hash: string
}

/** What is kept of a password that an account may have. */
export async function newPassword(
  shop: Pick<Shop, 'state'>,
  caller: string,
  staffId: string,
  typed: unknown,
): Promise<NewPassword> {
  const password = String(typed ?? '')
  const { id = '', name = '', email = '', phone = '' } = findById(shop.state.staff, staffId) ?? {}
  const issue = passwordIssue(password, [id, name, email, phone ?? ''])
  if (issue === 'ACCOUNT_PASSWORD_COMMON') refuse(400, issue, 'Strangers try this password first')
  if (issue) refuse(400, issue, 'The password must hold 10 to 256 characters')
  const salt = randomBytes(16).toString('hex')
  return { salt, hash: await hashOf(caller, password, salt) }
}
