import { pbkdf2 } from 'node:crypto'
import { promisify } from 'node:util'

const HASH_LENGTH = 32
export const PIN_ROUNDS = 100_000

/** Runs in the background, since hashing is slow. */
export async function derivePinHash(pin: string, salt: Uint8Array, rounds = PIN_ROUNDS): Promise<string> {
  return (await promisify(pbkdf2)(pin, salt, rounds, HASH_LENGTH, 'sha256')).toString('hex')
}
