import { ensureInstalled } from './tools.mjs'

/**
 * Prints how fast the engine and the till are, beside what they promise. With `--beside COMMIT`, how many times as long as in
 * that version everything takes, or what is named after it.
 */
ensureInstalled()
const { runnerImport } = await import('vite')
// Each shop that is served puts its files in order at the end.
process.setMaxListeners(0)
const run = async (file, bench, ...given) => (await runnerImport(file)).module[bench](...given)

const [measure, path, ...names] = process.argv.slice(2)
if (measure === '--beside') await run('./dev/bench/beside.ts', 'benchBeside', path, names)
// These two are started by others, each in a process of its own.
else if (measure === 'start' && path) await run('./dev/bench/start.ts', 'benchStart', path)
else if (measure === 'reports') await run('./dev/bench/reports.ts', 'timeReports')
else if (measure) {
  console.error(`Unknown: ${measure}. Single things are measured as "npm run bench -- --beside main tap sales"`)
  process.exitCode = 1
} else {
  await run('./dev/bench/figures.ts', 'figureOfWork')
  await run('./dev/bench/engine.ts', 'benchEngine')
  await run('./dev/bench/reports.ts', 'benchReports')
  await run('./dev/bench/accounts.ts', 'benchAccounts')
  await run('./dev/bench/stock.ts', 'benchStock')
  await run('./dev/bench/till.ts', 'benchTill')
  await run('./dev/bench/new-till.ts', 'benchNewTill')
  await run('./dev/bench/figures.ts', 'figureOfWork')
}
process.exit()
