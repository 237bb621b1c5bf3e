/*
 * Runs consecutive seeds through a pool of players and tallies faults and coverage in two shared
 * maps. A second pass then takes one failing seed for each kind of fault, replays it with fewer
 * steps and prints the log that is left. Both passes use the same players, so these end only after
 * the second.
 */
import { availableParallelism } from 'node:os'
import type { Step } from './evening.ts'
import { buildPlayers, type Player } from './player.ts'

/** Plays many evenings, and prints the smallest evening for each kind of fault. */

const THREAD_COUNT = Math.ceil(availableParallelism() / 2)

/** Removes steps as long as the fault stays. */
async function shrinkEvening({ play }: Player, seed: number, kind: string) {
  let evening = await play(seed)
  // Chunks halve whatever was removed: 10 steps are tried in sizes 10, 5, 2 and 1.
  for (let size = evening.steps.length; size >= 1; size = Math.floor(size / 2)) {
    for (let index = 0; index < evening.steps.length; ) {
      const steps: Step[] = evening.steps.toSpliced(index, size)
      const shorter = await play(seed, steps)
      // After a removal the index stays, because later steps have moved up to it. A different kind
      // of fault doesn't count.
      if (shorter.faults.some((fault) => fault.kind === kind)) evening = shorter
      else index += size
    }
  }
  return evening
}

/** Gives each job to the next free thread. */
async function runJobs<T>(threads: readonly Player[], jobs: T[], work: (job: T, player: Player) => Promise<void>) {
  const runThread = async (player: Player) => {
    // The threads empty one shared array, and a job leaves it before any await, so none runs
    // twice.
    for (let job = jobs.shift(); job !== undefined; job = jobs.shift()) await work(job, player)
  }
  await Promise.all(threads.map(runThread))
}

export async function playMany(count: number, firstSeed: number, isPlain: boolean): Promise<void> {
  const { startPlayer, end } = await buildPlayers()
  const threads = Array.from({ length: THREAD_COUNT }, () => startPlayer(isPlain))
  const seedsByFault = new Map<string, number[]>()
  const coverageCounts = new Map<string, number>()
  const seeds = Array.from({ length: count }, (_, index) => firstSeed + index)
  await runJobs(threads, seeds, async (seed, { play }) => {
    const { faults, log, coverage } = await play(seed)
    for (const event of coverage) coverageCounts.set(event, (coverageCounts.get(event) ?? 0) + 1)
    if (count === 1) console.log(log.join('\n'))
    for (const { kind, detail } of faults) {
      console.log(`${seed} ${kind}: ${detail}`)
      seedsByFault.set(kind, [...new Set([...(seedsByFault.get(kind) ?? []), seed])])
    }
  })
  console.log(`${new Set([...seedsByFault.values()].flat()).size} of ${count} evenings from ${firstSeed} have a fault`)
  console.log(`What came about, and on how many: ${[...coverageCounts].map((row) => row.join(' ')).join(', ')}`)
  await runJobs(threads, [...seedsByFault], async ([kind, seeds], player) => {
    // The first seed is that of the evening that finished first with this fault, not necessarily
    // the lowest.
    const { log } = await shrinkEvening(player, seeds[0]!, kind)
    console.log(`\n=== ${kind}: evenings ${seeds.join(', ')}\n${log.join('\n')}`)
  })
  await Promise.all(threads.map((player) => player.end()))
  end()
}
