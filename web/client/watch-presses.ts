import type { PageMemory } from './page-memory.ts'

/**
 * Returns a function that tells if a button has been pressed since. Check it before showing a late answer, which must
 * not cover a payment or a half-filled form.
 */
export function watchPresses(page: Pick<PageMemory, 'presses'>): () => boolean {
  const pressesBefore = page.presses
  return () => page.presses !== pressesBefore
}
