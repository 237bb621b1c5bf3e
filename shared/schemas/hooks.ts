import { runToEnd } from '../core/incremental-sum.ts'
import { hasOwn, isPlainObject, type PlainObject, valueById } from '../core/validate.ts'
import type { FieldTable, Rows } from './fields.ts'

/**
 * Points at which plugins extend the engine. A filter returns the value to pass on, a validation may refuse, an effect
 * writes the plugin's own data. Server hooks run on the shop server only.
 */
export const HOOKS = Object.freeze({
  'state.init': 'effect',
  'entity.validate': 'validation',
  'entity.beforeDelete': 'validation',
  'sale.lineResolve': 'filter',
  'pricing.lineAdjust': 'filter',
  'pricing.orderCharges': 'filter',
  'payment.validate': 'validation',
  'sale.validate': 'validation',
  'sale.afterComplete': 'effect',
  'refund.validate': 'validation',
  'refund.afterApply': 'effect',
  'ticket.validate': 'validation',
  'ticket.afterSave': 'effect',
  'kitchen.route': 'filter',
  'stock.lineEffect': 'filter',
  'shift.expected': 'filter',
  'report.section': 'filter',
  'digest.section': 'filter',
  'receipt.sections': 'filter',
  'projection.device': 'filter',
  'server.routes': 'server',
  'server.afterCommit': 'server',
  'server.worker': 'server',
} as const)

export type HookName = keyof typeof HOOKS

export interface HookContext extends PlainObject {
  storeId?: string | null
}

/** Value and context depend on the hook. The registry only passes them on. */
// biome-ignore lint/suspicious/noExplicitAny: see above
type HookFunction = (value: any, context: any) => unknown

/** Records that can have plugin data. */
export const EXT_TARGETS = [
  'items',
  'categories',
  'stores',
  'customers',
  'paymentMethods',
  'staff',
  'sale',
  'saleLine',
  'documents',
  'staffDocuments',
  'resources',
  'engagements',
  'accounts',
] as const

export const PLUGIN_ID = /^[a-z][a-z0-9_]{1,31}$/
const PLUGIN_KEYS = ['id', 'order', 'hooks', 'ext', 'itemKinds', 'paymentProviders', 'enabledByDefault']
export const CORE_ITEM_KINDS: readonly string[] = ['product', 'service']
export const CORE_PAYMENT_PROVIDERS: readonly string[] = ['manual', 'fake']

export interface PluginInput {
  id: string
  order?: number
  hooks?: Readonly<Record<string, HookFunction>>
  ext?: Readonly<Record<string, FieldTable>>
  itemKinds?: readonly string[]
  paymentProviders?: readonly string[]
  enabledByDefault?: boolean
}

type PluginRegistration = Readonly<Required<PluginInput>>

/** Throws if a registration is invalid: a plugin is never half installed. */
function validatePlugin(plugin: PluginInput, takenIds: ReadonlySet<string>): PluginRegistration {
  const reject = (detail: string): never => {
    throw new Error(detail)
  }
  const { id } = plugin ?? {}
  if (typeof id !== 'string' || !PLUGIN_ID.test(id)) reject(`Invalid plugin registration: ${id}`)
  const unknownKey = Object.keys(plugin).find((key) => !PLUGIN_KEYS.includes(key))
  if (unknownKey) reject(`Plugin ${id}: unknown key ${unknownKey}`)
  if (takenIds.has(id)) reject(`Plugin registered twice: ${id}`)
  const { order = 0, hooks = {}, ext = {}, itemKinds = [], paymentProviders = [], enabledByDefault = false } = plugin
  if (typeof order !== 'number' || !Number.isFinite(order)) reject(`Plugin ${id}: order must be a number`)
  for (const [name, run] of Object.entries(hooks)) {
    if (!hasOwn(HOOKS, name) || typeof run !== 'function') reject(`Plugin ${id}: unknown hook ${name}`)
    if (HOOKS[name as HookName] === 'server') {
      reject(`Plugin ${id}: hook ${name} runs on the server only (backend/plugins/${id}/server)`)
    }
  }
  for (const [target, fields] of Object.entries(ext)) {
    if (!EXT_TARGETS.includes(target as 'items') || !isPlainObject(fields)) {
      reject(`Plugin ${id}: invalid ext target ${target}`)
    }
  }
  if (typeof enabledByDefault !== 'boolean') reject(`Plugin ${id}: enabledByDefault must be a boolean`)
  for (const name of [...itemKinds, ...paymentProviders]) {
    if (typeof name !== 'string' || !name.startsWith(`${id}.`) || name.length <= id.length + 1) {
      reject(`Plugin ${id}: ${name} is outside its namespace`)
    }
  }
  return Object.freeze({
    id,
    order,
    hooks: Object.freeze({ ...hooks }),
    ext: Object.freeze({ ...ext }),
    itemKinds: Object.freeze([...itemKinds]),
    paymentProviders: Object.freeze([...paymentProviders]),
    enabledByDefault,
  })
}

/** Validates plugins and sorts them in the order in which their hooks run. */
export function definePlugins(...lists: ReadonlyArray<readonly PluginInput[]>): readonly PluginRegistration[] {
  const takenIds = new Set<string>()
  const registrations = lists.flat().map((plugin) => {
    const registration = validatePlugin(plugin, takenIds)
    takenIds.add(registration.id)
    return registration
  })
  return Object.freeze(registrations.sort((a, b) => a.order - b.order || (a.id < b.id ? -1 : 1)))
}

let installed: readonly PluginRegistration[] = Object.freeze([])

/** Replaces all registered plugins, once while the program loads, and returns the previous list. */
export function installPlugins(list: readonly PluginInput[] = []): readonly PluginRegistration[] {
  const previous = installed
  installed = definePlugins(list)
  return previous
}

export function registeredPlugins(): readonly PluginRegistration[] {
  return installed
}

export function findPlugin(id: string): PluginRegistration | null {
  return installed.find((plugin) => plugin.id === id) ?? null
}

/** Without a `storeId`, tells whether the plugin is on for the whole business. */
export function pluginActive(state: Rows, id: string, storeId: string | null = null): boolean {
  const plugins = (state.settings as { plugins?: unknown } | undefined)?.plugins
  const entry = isPlainObject(plugins) ? valueById(plugins, id) : undefined
  if (entry === undefined) return findPlugin(id)?.enabledByDefault ?? false
  if (!isPlainObject(entry) || entry.enabled !== true) return false
  const row = storeId && isPlainObject(entry.stores) ? valueById(entry.stores, storeId) : undefined
  return isPlainObject(row) && typeof row.enabled === 'boolean' ? row.enabled : true
}

const isSteps = (result: unknown): result is Generator<void, unknown> =>
  typeof (result as Partial<Generator> | null | undefined)?.next === 'function'

/**
 * Runs a hook of all plugins that are on. Filters change the value one after another; otherwise it's returned
 * unchanged. A filter that reads years of rows is a generator, and yields in between.
 */
export function* runHookSteps<T>(name: HookName, state: Rows, value: T, context: HookContext = {}): Generator<void, T> {
  if (!installed.length) return value
  if (!hasOwn(HOOKS, name)) throw new Error(`Unknown hook: ${name}`)
  let current = value
  for (const plugin of installed) {
    const run = plugin.hooks[name]
    if (!run || !pluginActive(state, plugin.id, context.storeId ?? null)) continue
    const returned = run(current, { ...context, state, plugin: plugin.id })
    const result = isSteps(returned) ? yield* returned : returned
    if (HOOKS[name] !== 'filter') continue
    if (result === undefined || result === null) throw new Error(`Plugin ${plugin.id}: filter ${name} returned nothing`)
    current = result as T
  }
  return current
}

export const runHooks = <T>(...call: Parameters<typeof runHookSteps<T>>): T => runToEnd(runHookSteps<T>(...call))

export function itemKinds(): string[] {
  return [...CORE_ITEM_KINDS, ...installed.flatMap((plugin) => plugin.itemKinds)]
}

export function paymentProviders(): string[] {
  return [...CORE_PAYMENT_PROVIDERS, ...installed.flatMap((plugin) => plugin.paymentProviders)]
}

export function itemKind(item: { kind?: string | undefined }): string {
  return item.kind || 'product'
}

export function paymentProvider(method: { provider?: string | undefined }): string {
  return method.provider || 'manual'
}
