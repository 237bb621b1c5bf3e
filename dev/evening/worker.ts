import { parentPort, workerData } from 'node:worker_threads'
import { playEvening, type Step } from './evening.ts'

// The client logs each refusal there, which would fill the output.
console.error = () => undefined

/** Plays evenings in a thread, whose clock they replace. */
parentPort?.on('message', async ({ seed, steps }: { seed: number; steps?: Step[] }) => {
  parentPort?.postMessage(await playEvening(seed, workerData, steps))
})
