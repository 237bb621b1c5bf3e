import { ensureInstalled } from './tools.mjs'

/** Builds the client and serves it with a shop server of its own, on this machine only. */
ensureInstalled()
if (process.argv.includes('--new-key')) process.env.NEW_OWNER_KEY = '1'
if (process.argv.includes('--leave-out-damaged')) process.env.LEAVE_OUT_DAMAGED = '1'
const revoked = process.argv.indexOf('--revoke')
const { build, preview, runnerImport } = await import('vite')
if (revoked > 0) {
  const { module } = await runnerImport('./dev/shop-server/revoke.ts')
  await module.revoke(process.argv[revoked + 1] ?? '')
}
await build({ logLevel: 'warn' })
const server = await preview({ preview: { host: 'localhost', port: Number(process.env.PORT) || 4173 } })
// The shop keeps its state for the next start when this program ends by itself.
process.once('SIGINT', () => process.exit())
const home = server.resolvedUrls?.local[0]
console.log(`The till is open at ${home}`)
console.log(`Customers' phones and card terminals are played at ${home}api/provider`)
