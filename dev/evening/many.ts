import { availableParallelism } from 'node:os'
import type { Step } from './evening.ts'
import { createPlayer, type Player } from './player.ts'

/** Plays many evenings, and tells each kind of fault once, by the smallest evening that has it. */

const THREADS = Math.ceil(availableParallelism() / 2)

/** Takes steps out as long as the fault stays. */
async function smallest({ play }: Player, seed: number, kind: string) {
  let kept = await play(seed)
  for (let size = kept.steps.length; size >= 1; size = Math.floor(size / 2)) {
    for (let at = 0; at < kept.steps.length; ) {
      const steps: Step[] = kept.steps.toSpliced(at, size)
      const fewer = await play(seed, steps)
      if (fewer.faults.some((fault) => fault.kind === kind)) kept = fewer
      else at += size
    }
  }
  return kept
}

/** Each job in its turn, by whichever thread is free. */
async function share<T>(threads: readonly Player[], jobs: T[], work: (job: T, player: Player) => Promise<void>) {
  const workOn = async (player: Player) => {
    for (let job = jobs.shift(); job !== undefined; job = jobs.shift()) await work(job, player)
  }
  await Promise.all(threads.map(workOn))
}

export async function playMany(count: number, first: number, isPlain: boolean): Promise<void> {
  const { thread, end } = await createPlayer()
  const threads = Array.from({ length: THREADS }, () => thread(isPlain))
  const found = new Map<string, number[]>()
  const came = new Map<string, number>()
  const seeds = Array.from({ length: count }, (_, at) => first + at)
  await share(threads, seeds, async (seed, { play }) => {
    const { faults, log, met } = await play(seed)
    for (const what of met) came.set(what, (came.get(what) ?? 0) + 1)
    if (count === 1) console.log(log.join('\n'))
    for (const { kind, detail } of faults) {
      console.log(`${seed} ${kind}: ${detail}`)
      found.set(kind, [...new Set([...(found.get(kind) ?? []), seed])])
    }
  })
  console.log(`${new Set([...found.values()].flat()).size} of ${count} evenings from ${first} have a fault`)
  console.log(`What came about, and on how many: ${[...came].map((row) => row.join(' ')).join(', ')}`)
  await share(threads, [...found], async ([kind, seeds], player) => {
    const { log } = await smallest(player, seeds[0]!, kind)
    console.log(`\n=== ${kind}: evenings ${seeds.join(', ')}\n${log.join('\n')}`)
  })
  await Promise.all(threads.map((player) => player.end()))
  end()
}
