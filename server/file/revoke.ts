import { existsSync } from 'node:fs'
import { openShopFile } from '../opened-shop.ts'
import { OwnerError } from './file-errors.ts'
import { isShopOpen } from './file-place.ts'
import { openDatabase, SHOP_FILE } from './shop-file.ts'

/** Revokes a lost till by name, from the command line. */

const POLL_MS = 100
const ANSWER_TIMEOUT_MS = 10_000
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Asks the running server to revoke a till. Returns the till's name, or undefined if no server runs. */
export async function requestRevocation(path: string, till: string): Promise<string | undefined> {
  if (!existsSync(path) || !isShopOpen(path)) return undefined
  const db = openDatabase(path)
  try {
    const { id } = db.prepare('insert into asked (till) values (?) returning id').get(till) as { id: number }
    const selectAnswer = db.prepare('select answer, refused from asked where id = ?')
    for (const deadline = Date.now() + ANSWER_TIMEOUT_MS; Date.now() < deadline; await pause(POLL_MS)) {
      const { answer, refused } = selectAnswer.get(id) ?? {}
      if (refused) throw new OwnerError(refused)
      if (answer) return answer
    }
    // Withdraws the request, so that a late server doesn't revoke the till after this error.
    db.prepare('delete from asked where id = ?').run(id)
    throw new OwnerError('The shop server that is open does not answer. Stop it, and repeat this.')
  } finally {
    db.close()
  }
}

function revokeInClosedShop(till: string): string {
  const server = openShopFile(SHOP_FILE, { mail: () => undefined })
  try {
    return server.revoke(till).name
  } finally {
    server.close()
  }
}

/** Revokes a till, whether the shop's server runs or not. Returns a message for the owner. */
export async function revoke(till: string): Promise<string> {
  return `${(await requestRevocation(SHOP_FILE, till)) ?? revokeInClosedShop(till)} is shut out: it reads nothing more.`
}
