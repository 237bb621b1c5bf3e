import { type ChildProcess, execFileSync, fork, spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Figures, median } from './figures.ts'

/**
 * How fast this version is beside another one. Both are measured by the same program, in turns, so that a busy machine slows
 * both: what counts is their ratio.
 */

const ROUNDS = 7
const BENCH = 'dev/bench'
const BROWSER = 'dev/chromium.ts'
/** Where the other version gets today's program that measures. */
const GUEST = 'dev/bench-beside'
/** How a shop's file is made is known to each version itself. */
const OWN = 'past-shop.ts'
/** What starts a server in a process of its own; before it had a folder of its own, the server stood with its stand-ins. */
const START = 'start.ts'
const SERVERS = ['server', 'dev/shop-server']

interface Told {
  names?: string[]
  figures?: Figures
  error?: string
}

/** The other version in a folder of its own, with its packages, and sold to by today's café. */
function checkedOut(commit: string): string {
  const folder = mkdtempSync(join(tmpdir(), 'beside-'))
  const git = (...args: string[]) => execFileSync('git', args, { stdio: ['ignore', 'pipe', 'inherit'] })
  git('worktree', 'add', '--detach', '--force', folder, commit)
  execFileSync('npm', ['ci', '--no-audit', '--no-fund'], { cwd: folder, stdio: ['ignore', 'ignore', 'inherit'] })
  cpSync(BENCH, join(folder, GUEST), { recursive: true })
  cpSync(join(BENCH, 'past.ts'), join(folder, BENCH, 'past.ts'))
  // Another browser, or other settings of it, would count as the version's own speed.
  cpSync(BROWSER, join(folder, BROWSER))
  writeFileSync(join(folder, GUEST, OWN), `export { pastShop } from '../bench/past-shop.ts'\n`)
  // What else that program loads would make a larger memory, in which any server starts sooner.
  const server = SERVERS.find((place) => existsSync(join(folder, place, 'opened-shop.ts')))
  const start = readFileSync(join(BENCH, START), 'utf8')
  writeFileSync(
    join(folder, BENCH, START),
    start.replaceAll("'../../server/", `'../../${server}/`).replace("'./office", "'../bench-beside/office"),
  )
  return folder
}

function createVersion(folder: string, bench: string) {
  const child: ChildProcess = fork(join(folder, bench, 'taking.mjs'), { cwd: folder, execArgv: [] })
  const next = () =>
    new Promise<Told>((resolve, reject) => {
      const gone = () => reject(new Error('The program that measures has ended'))
      child.once('exit', gone)
      child.once('message', (told: Told) => {
        child.off('exit', gone)
        if (told.error) reject(new Error(told.error))
        else resolve(told)
      })
    })
  const ready = next().then(({ names = [] }) => names)
  return {
    ready,
    async measure(name: string): Promise<Figures> {
      const told = next()
      child.send(name)
      return (await told).figures ?? {}
    },
    close: () =>
      new Promise<void>((resolve) => {
        if (!child.connected) return resolve()
        child.once('exit', () => resolve())
        return child.disconnect()
      }),
  }
}

type Pair = readonly [now: number, then: number]

/** The ratio of the medians; the true one lies between those of the single rounds, but for one time in sixty. */
function tell(name: string, pairs: readonly Pair[]): void {
  const [now, then] = [median(pairs.map(([time]) => time)), median(pairs.map(([, time]) => time))]
  const [shownNow, shownThen] = [now, then].map((time) => time.toPrecision(3).padStart(9))
  const ratios = pairs.map(([one, other]) => one / other)
  const spread = `${Math.min(...ratios).toFixed(2)} to ${Math.max(...ratios).toFixed(2)}`
  // What takes less than can be told has no ratio.
  const compared = now > 0 && then > 0 ? `${(now / then).toFixed(2)}   ${spread}` : '–'
  console.log(`${name.padEnd(66)}${shownNow}${shownThen}   ${compared}`)
}

export async function benchBeside(commit: string, asked: readonly string[]): Promise<void> {
  const now = createVersion('.', BENCH)
  const names = await now.ready
  const unknown = asked.filter((name) => !names.includes(name))
  const isVersion = spawnSync('git', ['rev-parse', '--quiet', '--verify', `${commit}^{commit}`]).status === 0
  if (unknown.length || !isVersion) {
    const measured = `Nothing is measured as ${unknown.join(', ')}: there are ${names.join(', ')}`
    console.error(isVersion ? measured : `No version is called ${commit}`)
    process.exitCode = 1
    return now.close()
  }
  const folder = checkedOut(commit)
  const then = createVersion(folder, GUEST)
  const versions = [now, then] as const
  try {
    await then.ready
    console.log(`${''.padEnd(66)}${'now'.padStart(9)}${commit.slice(0, 8).padStart(9)}  ratio  of each round`)
    for (const name of asked.length ? asked : names) {
      const rounds: Array<readonly [Figures, Figures]> = []
      try {
        // The first time compiles, and fills what is kept.
        for (const version of versions) await version.measure(name)
      } catch (error) {
        console.log(`${name}: not measured. ${(error as Error).message.split('\n', 1)[0]}`)
        continue
      }
      while (rounds.length < ROUNDS) {
        // Whoever comes second finds a machine that the first one warmed.
        const isFirst = rounds.length % 2 === 0
        const early = await (isFirst ? now : then).measure(name)
        const late = await (isFirst ? then : now).measure(name)
        rounds.push(isFirst ? [early, late] : [late, early])
      }
      for (const figure of Object.keys(rounds[0]?.[0] ?? {})) {
        tell(
          figure,
          rounds.map(([one, other]) => [one[figure] ?? Number.NaN, other[figure] ?? Number.NaN]),
        )
      }
    }
  } finally {
    await Promise.all(versions.map(({ close }) => close()))
    execFileSync('git', ['worktree', 'remove', '--force', folder])
    rmSync(folder, { recursive: true, force: true })
  }
}
