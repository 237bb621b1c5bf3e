import type { SignedInMemory } from './signed-in.ts'

/** A value that people choose on a page. It returns to its initial one when another shop becomes the current one. */
export function createStoreChoice<T>(page: Pick<SignedInMemory, 'activeStore'>, initialValue: () => T) {
  let storeAtChoice: string | undefined
  let choice: T

  function choose(value: T): void {
    storeAtChoice = page.activeStore
    choice = value
  }

  return {
    get value(): T {
      if (storeAtChoice !== page.activeStore) choose(initialValue())
      return choice
    },
    set value(value: T) {
      choose(value)
    },
  }
}
