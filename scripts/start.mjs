import { parseArgs } from 'node:util'
import { ensureInstalled } from './tools.mjs'

/** Builds the client and serves it with a shop server of its own, on this machine only. */

const OPTIONS = {
  'new-key': { type: 'boolean' },
  'leave-out-damaged': { type: 'boolean' },
  revoke: { type: 'string' },
  backup: { type: 'string' },
}

async function start() {
  const { values: asked } = parseArgs({ options: OPTIONS })
  ensureInstalled()
  const { build, preview, runnerImport } = await import('vite')
  const load = async (name) => (await runnerImport(`./server/${name}.ts`)).module

  if (asked.backup !== undefined) return (await load('file/backup')).backUp(asked.backup)
  if (asked.revoke !== undefined) return (await load('file/revoke')).revoke(asked.revoke)
  // A second one would also build anew what the first one serves.
  const { FILE, lockOf } = await load('file/shop-file')
  lockOf(FILE).close()

  if (asked['new-key']) process.env.NEW_OWNER_KEY = '1'
  if (asked['leave-out-damaged']) process.env.LEAVE_OUT_DAMAGED = '1'
  await build({ logLevel: 'warn' })
  const server = await preview({ preview: { host: 'localhost', port: Number(process.env.PORT) || 4173 } })
  // The shop puts its file in order when this program ends by itself: also when its window is closed, or the computer shut down.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit())
  const home = server.resolvedUrls?.local[0]
  return `The till is open at ${home}\nCustomers' phones and card terminals are played at ${home}api/provider`
}

/** What people can put right themselves is told in a sentence, without the places of the program that found it. */
const isForPeople = ({ name, code = '' }) => name === 'OwnerError' || code.startsWith('ERR_PARSE_ARGS')

try {
  console.log(await start())
} catch (error) {
  console.error(isForPeople(error) ? `\n${error.message}\n` : error)
  process.exit(1)
}
