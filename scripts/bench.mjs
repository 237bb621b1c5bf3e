import { ensureInstalled } from './tools.mjs'

/**
 * Prints how fast the engine and the till are, beside what they promise. With `--beside COMMIT`, how many times as long as in
 * that version everything takes, or what is named after it.
 */
ensureInstalled()
const { runnerImport } = await import('vite')
// Each shop that is served puts its files in order at the end.
process.setMaxListeners(0)
const [measure, path] = process.argv.slice(2)
if (measure === 'start') {
  const start = await runnerImport('./dev/bench/start.ts')
  await start.module.benchStart(path)
  process.exit()
}
if (measure === 'reports') {
  const reports = await runnerImport('./dev/bench/reports.ts')
  reports.module.timeReports()
  process.exit()
}
if (measure === '--beside') {
  const { module } = await runnerImport('./dev/bench/beside.ts')
  await module.benchBeside(path, process.argv.slice(4))
  process.exit()
}
const figures = await runnerImport('./dev/bench/figures.ts')
figures.module.figureOfWork()
const engine = await runnerImport('./dev/bench/engine.ts')
engine.module.benchEngine()
const reports = await runnerImport('./dev/bench/reports.ts')
reports.module.benchReports()
const accounts = await runnerImport('./dev/bench/accounts.ts')
accounts.module.benchAccounts()
const stock = await runnerImport('./dev/bench/stock.ts')
stock.module.benchStock()
const till = await runnerImport('./dev/bench/till.ts')
await till.module.benchTill()
const newTill = await runnerImport('./dev/bench/new-till.ts')
await newTill.module.benchNewTill()
figures.module.figureOfWork()
