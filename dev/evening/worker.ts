import { parentPort } from 'node:worker_threads'
import { play, type Step } from './evening.ts'

// The client notes each refusal there. What counts is what its people read.
console.error = () => undefined

/** Plays evenings in a thread of its own, whose clock is theirs. */
parentPort?.on('message', async ({ seed, steps, isPlain }: { seed: number; steps?: Step[]; isPlain?: boolean }) => {
  parentPort?.postMessage(await play(seed, steps, isPlain))
})
