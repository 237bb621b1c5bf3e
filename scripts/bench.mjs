import { ensureInstalled } from './tools.mjs'

/**
 * Prints how fast the engine and the till are, beside what they promise. With `--beside COMMIT`, how many times as long as in
 * that version everything takes, or what is named after it.
 */
ensureInstalled()
const { runnerImport } = await import('vite')
// Each shop that is served puts its files in order at the end.
process.setMaxListeners(0)
const run = async (file, bench, ...given) => (await runnerImport(`./dev/bench/${file}.ts`)).module[bench](...given)

const [measure, path, ...names] = process.argv.slice(2)
if (measure === '--beside') await run('beside', 'benchBeside', path, names)
// These two are started by others, each in a process of its own.
else if (measure === 'start' && path) await run('start', 'benchStart', path)
else if (measure === 'reports') await run('reports', 'timeReports')
else if (measure) {
  console.error(`Unknown: ${measure}. Single things are measured as "npm run bench -- --beside main tap sales"`)
  process.exitCode = 1
} else {
  await run('figures', 'figureOfWork')
  await run('engine', 'benchEngine')
  await run('reports', 'benchReports')
  await run('accounts', 'benchAccounts')
  await run('stock', 'benchStock')
  await run('till', 'benchTill')
  await run('new-till', 'benchNewTill')
  await run('figures', 'figureOfWork')
}
process.exit()
