import { parentPort, workerData } from 'node:worker_threads'
import { play, type Step } from './evening.ts'

// The client notes each refusal there. What counts is what its people read.
console.error = () => undefined

/** Plays evenings in a thread of its own, whose clock is theirs. */
parentPort?.on('message', async ({ seed, steps }: { seed: number; steps?: Step[] }) => {
  parentPort?.postMessage(await play(seed, workerData, steps))
})
