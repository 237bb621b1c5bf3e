import { openedShop } from './opened-shop.ts'
import { askToShutOut, FILE } from './shop-file.ts'

/** Shuts a lost till out, also while the shop is open: its server is asked to do it then, and this program ends. */
export async function revoke(name: string): Promise<void> {
  try {
    const asked = await askToShutOut(FILE, name)
    console.log(`\n  ${asked ?? revoked(name)} is shut out: it reads nothing more.\n`)
    if (asked !== undefined) process.exit()
  } catch (error) {
    // Whoever lost a till must not take a mistyped name for done.
    console.error(`\n${(error as Error).message}\n`)
    process.exit(1)
  }
}

function revoked(name: string): string {
  const server = openedShop(FILE, { mail: () => undefined })
  try {
    return server.revoke(name).name
  } finally {
    server.close()
  }
}
