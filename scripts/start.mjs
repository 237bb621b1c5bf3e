// Checked here too, for a start without npm.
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
  const { values: options } = parseArgs({ options: OPTIONS })
  if (options.help) return HELP
  // A shop may be open meanwhile: these two use the program that it runs, and neither install nor build another one.
  const isForOpenShop = options.backup !== undefined || options.revoke !== undefined
  if (!isForOpenShop || !isBuilt()) {
    ensureInstalled()
    ensureBuilt()
  }
  const { startShop, backUp, revoke } = await loadServer()
  if (options.backup !== undefined) return backUp(options.backup)
  if (options.revoke !== undefined) return revoke(options.revoke)

  if (options['new-key']) process.env.NEW_OWNER_KEY = '1'
  if (options['leave-out-damaged']) process.env.LEAVE_OUT_DAMAGED = '1'
  // The shop closes its file when this program exits: also if its window is closed, or the computer is shut down.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit())
  return startShop(CLIENT, process.env.PORT)
}

/** Errors that people can solve themselves are printed as a sentence, without a stack. */
const isWrongOption = ({ code = '' }) => code.startsWith('ERR_PARSE_ARGS')
const isForPeople = (error) => error.name === 'OwnerError' || isWrongOption(error)

try {
  console.log(await start())
} catch (error) {
  console.error(isForPeople(error) ? `\n${error.message}\n${isWrongOption(error) ? HELP : ''}` : error)
  process.exit(1)
}
