import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import type { Action, ActionTable } from '../client/client.ts'

/** One table for the whole client, from an action's name to what it does. */

interface Entry {
  run: Action
  pluginId: string | null
}

interface RegisterOptions {
  pluginId?: string
  /** Also answer to the bare name. */
  legacyAliases?: boolean
}

interface ActionRegistry {
  register(namespace: string, table: ActionTable, options?: RegisterOptions): void
  /** Runs an enabled action; an unknown or disabled name does nothing. */
  dispatch(name: string, element: HTMLElement): unknown
  /** Whether it was registered, also for a plugin that is off. */
  has(name: string): boolean
}

/** A plugin's actions answer only while it is on in the shop at work, so `getContext` is asked at every lookup. */
export function createActionRegistry(
  getContext: () => { state?: State | null; storeId?: string } = () => ({}),
): ActionRegistry {
  const entries = new Map<string, Entry>()

  function enabled(name: string): Entry | undefined {
    const entry = entries.get(name)
    if (!entry?.pluginId) return entry
    const { state, storeId = null } = getContext()
    return pluginActive(state ?? {}, entry.pluginId, storeId) ? entry : undefined
  }

  function register(namespace: string, table: ActionTable, options: RegisterOptions = {}): void {
    if (!namespace || namespace.includes(':')) throw new Error(`Invalid action namespace: ${namespace}`)
    const added: Array<[string, Entry]> = []
    for (const [name, run] of Object.entries(table)) {
      if (!name || name.includes(':') || typeof run !== 'function') {
        throw new Error(`Invalid action: ${namespace}:${name}`)
      }
      const entry = { run, pluginId: options.pluginId ?? null }
      const key = namespace === 'core' ? name : `${namespace}:${name}`
      added.push([key, entry])
      if (options.legacyAliases && key !== name) added.push([name, entry])
    }
    const taken = new Set(entries.keys())
    for (const [key] of added) {
      if (taken.has(key)) throw new Error(`Action collision: ${key}`)
      taken.add(key)
    }
    for (const [key, entry] of added) entries.set(key, entry)
  }

  return {
    register,
    dispatch: (name, element) => enabled(name)?.run(element),
    has: (name) => entries.has(name),
  }
}
