import type { PageMemory } from './page-memory.ts'

/**
 * Tells, once a slow answer is there, whether whoever asked has pressed something else since: what it brings must not
 * come over a payment, or over a form that is half filled in.
 */
export function watchPresses(page: Pick<PageMemory, 'presses'>): () => boolean {
  const asked = page.presses
  return () => page.presses !== asked
}
