import { pbkdf2 } from 'node:crypto'
import { promisify } from 'node:util'

const LENGTH = 32
export const PIN_ROUNDS = 100_000

/** A PIN is slow to prove, and others go on selling meanwhile. */
export async function hashOfPin(pin: string, salt: Uint8Array, rounds = PIN_ROUNDS): Promise<string> {
  return (await promisify(pbkdf2)(pin, salt, rounds, LENGTH, 'sha256')).toString('hex')
}
