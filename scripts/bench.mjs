import { ensureInstalled } from './tools.mjs'

/** Prints how fast the engine and the till are, beside what they promise: everything, or what is named after it. */
ensureInstalled()
const { runnerImport } = await import('vite')
// Each shop that is served puts its files in order at the end.
process.setMaxListeners(0)
const run = async (file, bench, ...given) => (await runnerImport(file)).module[bench](...given)
const runWork = () => run('./dev/bench/figures.ts', 'figureOfWork')

const BENCHES = {
  engine: () => run('./dev/bench/engine.ts', 'benchEngine'),
  reports: () => run('./dev/bench/reports.ts', 'benchReports'),
  accounts: () => run('./dev/bench/accounts.ts', 'benchAccounts'),
  stock: () => run('./dev/bench/stock.ts', 'benchStock'),
  till: () => run('./dev/bench/till.ts', 'benchTill'),
  'new-till': () => run('./dev/bench/new-till.ts', 'benchNewTill'),
}

const [asked, path] = process.argv.slice(2)
// These two are started by others, each in a process of its own.
if (asked === 'start' && path) await run('./dev/bench/start.ts', 'benchStart', path)
else if (asked === 'report-times') await run('./dev/bench/reports.ts', 'timeReports')
else if (asked && !(asked in BENCHES)) {
  console.error(`Nothing is measured as ${asked}: there are ${Object.keys(BENCHES).join(', ')}`)
  process.exitCode = 1
} else {
  await runWork()
  for (const [name, bench] of Object.entries(BENCHES)) if (!asked || asked === name) await bench()
  await runWork()
}
process.exit()
