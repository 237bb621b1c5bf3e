import { ensureInstalled } from './tools.mjs'

/** Measures the engine and the till, and prints each time beside its limit: all benchmarks, or the one that is named. */
ensureInstalled()
const { runnerImport } = await import('vite')
// Each served shop adds a listener, which closes its file when the process ends.
process.setMaxListeners(0)
const run = async (file, bench, ...args) => (await runnerImport(file)).module[bench](...args)
const runMachine = () => run('./dev/bench/figures.ts', 'benchMachine')

const BENCHES = {
  engine: () => run('./dev/bench/engine.ts', 'benchEngine'),
  reports: () => run('./dev/bench/reports.ts', 'benchReports'),
  accounts: () => run('./dev/bench/accounts.ts', 'benchAccounts'),
  stock: () => run('./dev/bench/stock.ts', 'benchStock'),
  till: () => run('./dev/bench/till.ts', 'benchTill'),
  'new-till': () => run('./dev/bench/new-till.ts', 'benchNewTill'),
}

const [wanted, path] = process.argv.slice(2)
// The benchmarks themselves start these two, each in a process of its own.
if (wanted === 'start' && path) await run('./dev/bench/start.ts', 'benchStart', path)
else if (wanted === 'report-times') await run('./dev/bench/reports.ts', 'timeReports')
else if (wanted && !(wanted in BENCHES)) {
  console.error(`Nothing is measured as ${wanted}: there are ${Object.keys(BENCHES).join(', ')}`)
  process.exitCode = 1
} else {
  await runMachine()
  for (const [name, bench] of Object.entries(BENCHES)) if (!wanted || wanted === name) await bench()
  await runMachine()
}
process.exit()
