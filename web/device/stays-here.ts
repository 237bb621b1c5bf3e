import { failure } from './failure.ts'

/**
 * Nothing practised leaves the till: a message, a shared text or a file looks like any other to whoever gets it.
 * The page is marked while somebody practises.
 */
export function assertLeaves(page: Document): void {
  if (page.documentElement.dataset.training) throw failure('training.staysHere')
}
