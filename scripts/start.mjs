// Also where somebody starts it without npm.
import './node-version.cjs'
import { parseArgs } from 'node:util'
import { CLIENT, ensureBuilt, isBuilt, loadServer } from './built.mjs'
import { ensureInstalled } from './tools.mjs'

/** Serves the built client with a shop server of its own, on this machine only. */

const OPTIONS = {
  help: { type: 'boolean', short: 'h' },
  'new-key': { type: 'boolean' },
  'leave-out-damaged': { type: 'boolean' },
  revoke: { type: 'string' },
  backup: { type: 'string' },
}

const HELP = `
npm start                            opens the shop on this computer
npm start -- --backup FILE           copies the whole shop, also while it is open
npm start -- --new-key               gives the owner another access key
npm start -- --revoke NAME           shuts out a till that was lost
npm start -- --leave-out-damaged     repairs a shop whose file a disk has damaged

Before it, as in PORT=4180 npm start:
PORT         where the shop opens on this computer, instead of 4173
SHOP_FILE    the file that the shop is in, instead of .data/shop.db
SHOP_URL     the address at which phones and tablets find it; “none” for none
`

async function start() {
  const { values: asked } = parseArgs({ options: OPTIONS })
  if (asked.help) return HELP
  ensureInstalled()
  // Beside a shop that is open, the program that it runs does the work.
  const isAside = asked.backup !== undefined || asked.revoke !== undefined
  if (!isAside || !isBuilt()) ensureBuilt()
  const { startShop, backUp, revoke } = await loadServer()
  if (asked.backup !== undefined) return backUp(asked.backup)
  if (asked.revoke !== undefined) return revoke(asked.revoke)

  if (asked['new-key']) process.env.NEW_OWNER_KEY = '1'
  if (asked['leave-out-damaged']) process.env.LEAVE_OUT_DAMAGED = '1'
  // The shop puts its file in order when this program ends by itself: also when its window is closed, or the computer shut down.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit())
  return startShop(CLIENT, process.env.PORT)
}

/** What people can put right themselves is told in a sentence, without the places of the program that found it. */
const isMisread = ({ code = '' }) => code.startsWith('ERR_PARSE_ARGS')
const isForPeople = (error) => error.name === 'OwnerError' || isMisread(error)

try {
  console.log(await start())
} catch (error) {
  console.error(isForPeople(error) ? `\n${error.message}\n${isMisread(error) ? HELP : ''}` : error)
  process.exit(1)
}
