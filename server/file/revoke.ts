import { existsSync } from 'node:fs'
import { openedShop } from '../opened-shop.ts'
import { OwnerError } from './file-fault.ts'
import { isServed } from './file-place.ts'
import { FILE, openFile } from './shop-file.ts'

/** A lost till is shut out by its name, from another program than the shop's server. */

const LOOK_MS = 100
const PATIENCE_MS = 10_000
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Asks the server that has the shop open, and gives the name of the till; nothing where none is open. */
export async function askToShutOut(path: string, till: string): Promise<string | undefined> {
  if (!existsSync(path) || !isServed(path)) return undefined
  const db = openFile(path)
  try {
    const { id } = db.prepare('insert into asked (till) values (?) returning id').get(till) as { id: number }
    const told = db.prepare('select answer, refused from asked where id = ?')
    for (const end = Date.now() + PATIENCE_MS; Date.now() < end; await pause(LOOK_MS)) {
      const { answer, refused } = told.get(id) ?? {}
      if (refused) throw new OwnerError(refused)
      if (answer) return answer
    }
    // Whoever is told that nothing happened must be able to rely on it.
    db.prepare('delete from asked where id = ?').run(id)
    throw new OwnerError('The shop server that is open does not answer. Stop it, and repeat this.')
  } finally {
    db.close()
  }
}

function shutOut(till: string): string {
  const server = openedShop(FILE, { mail: () => undefined })
  try {
    return server.revoke(till).name
  } finally {
    server.close()
  }
}

/** Gives what its owner is told. */
export async function revoke(till: string): Promise<string> {
  return `${(await askToShutOut(FILE, till)) ?? shutOut(till)} is shut out: it reads nothing more.`
}
