import { pluginActive } from '../../shared/schemas/hooks.ts'
import type { State } from '../../shared/state/model.ts'
import type { Action, ActionTable } from '../client/client.ts'

/** Maps each action's name to its handler, for the whole client. */

interface Entry {
  run: Action
  pluginId: string | null
}

interface RegisterOptions {
  pluginId?: string
  /** Also register the name without its namespace. */
  legacyAliases?: boolean
}

interface ActionRegistry {
  register(namespace: string, table: ActionTable, options?: RegisterOptions): void
  /** Does nothing if the action is unknown or disabled. */
  dispatch(name: string, element: HTMLElement): unknown
  /** True even if the action's plugin is off. */
  has(name: string): boolean
}

/** `getContext` is called at every lookup, because plugins are switched on and off per store. */
export function createActionRegistry(
  getContext: () => { state?: State | null; storeId?: string } = () => ({}),
): ActionRegistry {
  const entries = new Map<string, Entry>()

  function enabledEntry(name: string): Entry | undefined {
    const entry = entries.get(name)
    if (!entry?.pluginId) return entry
    const { state, storeId = null } = getContext()
    return pluginActive(state ?? {}, entry.pluginId, storeId) ? entry : undefined
  }

  function register(namespace: string, table: ActionTable, options: RegisterOptions = {}): void {
    if (!namespace || namespace.includes(':')) throw new Error(`Invalid action namespace: ${namespace}`)
    const newEntries: Array<[string, Entry]> = []
    for (const [name, run] of Object.entries(table)) {
      if (!name || name.includes(':') || typeof run !== 'function') {
        throw new Error(`Invalid action: ${namespace}:${name}`)
      }
      const entry = { run, pluginId: options.pluginId ?? null }
      const key = namespace === 'core' ? name : `${namespace}:${name}`
      newEntries.push([key, entry])
      if (options.legacyAliases && key !== name) newEntries.push([name, entry])
    }
    const usedNames = new Set(entries.keys())
    for (const [key] of newEntries) {
      if (usedNames.has(key)) throw new Error(`Action collision: ${key}`)
      usedNames.add(key)
    }
    for (const [key, entry] of newEntries) entries.set(key, entry)
  }

  return {
    register,
    dispatch: (name, element) => enabledEntry(name)?.run(element),
    has: (name) => entries.has(name),
  }
}
