import type { ErrorCode } from '../core/errors.ts'
import { MAX_MONEY, type PlainObject } from '../core/validate.ts'
import type { Trace } from '../state/command.ts'
import type { DraftCategory, DraftGroup, DraftItem, DraftSummary, MenuDraft } from './menu-document.ts'
import { cleanText, MenuError, refuseMenu } from './menu-reading.ts'

/** Judges a reviewed menu, and turns it into the commands that create it. */

type Reviewed = Pick<MenuDraft, 'categories' | 'items' | 'groups'>

export interface DraftProblem {
  key: string
  code: ErrorCode
}

const isWritten = ({ include, action }: DraftItem) => include && (action === 'create' || action === 'update')
const isPrice = (price: unknown) =>
  Number.isSafeInteger(price) && (price as number) >= 0 && (price as number) <= MAX_MONEY

/** What the written lines use of the categories and choices. */
function used({ categories, items, groups }: Reviewed): { categories: DraftCategory[]; groups: DraftGroup[] } {
  const written = items.filter(isWritten)
  return {
    categories: categories.filter(({ key }) => written.some((item) => item.categoryKey === key)),
    groups: groups.filter(({ key }) => written.some((item) => item.groupKeys.includes(key))),
  }
}

export function draftSummary(draft: Reviewed): DraftSummary {
  const written = draft.items.filter(isWritten)
  const { categories, groups } = used(draft)
  return {
    items: written.length,
    create: written.filter(({ action }) => action === 'create').length,
    update: written.filter(({ action }) => action === 'update').length,
    unchanged: draft.items.filter(({ action }) => action === 'unchanged').length,
    skipped: draft.items.filter(({ include, action }) => !include || action === 'skip').length,
    categories: categories.filter(({ action }) => action === 'create').length,
    groups: groups.filter(({ action }) => action === 'create').length,
    low: draft.items.filter(({ include, low }) => include && low.length).length,
  }
}

function lineProblem(item: DraftItem, categories: readonly DraftCategory[]): ErrorCode | null {
  // An unreadable price is judged anew: entering one mends the line.
  if (item.error && item.error !== 'IMPORT_PRICE_UNREADABLE' && !(item.error === 'IMPORT_NAME_MISSING' && item.name)) {
    return item.error
  }
  if (!cleanText(item.name, 120)) return 'IMPORT_NAME_MISSING'
  const sizes = item.variants.every(({ name, price }) => isPrice(price) && cleanText(name, 120))
  if (!isPrice(item.price) || !sizes) return 'IMPORT_PRICE_UNREADABLE'
  return categories.some(({ key }) => key === item.categoryKey) ? null : 'IMPORT_DRAFT_INVALID'
}

/** What stands in the way of creating the menu; nothing when it may go ahead. */
export function validateDraft({ categories, items, groups }: Reviewed): DraftProblem[] {
  const written = items.filter(isWritten)
  const lines = written.flatMap((item): DraftProblem[] => {
    const code = lineProblem(item, categories)
    return code ? [{ key: item.key, code }] : []
  })
  const unpriced = groups
    .filter(({ options }) => options.some(({ price }) => !isPrice(price)))
    .flatMap(({ itemKeys }) => itemKeys.filter((key) => written.some((item) => item.key === key)))
  return [...lines, ...unpriced.map((key) => ({ key, code: 'IMPORT_PRICE_UNREADABLE' as const }))]
}

function sortedKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortedKeys)
  if (typeof value !== 'object' || value === null) return value
  const entries = Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1))
  return Object.fromEntries(entries.map(([key, member]) => [key, sortedKeys(member)]))
}

/** Eight digits that tell two contents apart, whatever the order of their keys. */
export function contentTag(value: unknown): string {
  let hash = 0x811c9dc5
  for (const character of JSON.stringify(sortedKeys(value))) {
    hash = Math.imul(hash ^ (character.codePointAt(0) ?? 0), 0x01000193)
  }
  return (hash >>> 0).toString(16).padStart(8, '0')
}

/** What the ids of one import's rows begin with. */
export function importPrefix(jobId: unknown): string {
  if (typeof jobId !== 'string' || !/^[a-z0-9]{4,24}$/.test(jobId)) {
    throw new MenuError('IMPORT_JOB_UNKNOWN', 'Invalid import job id')
  }
  return `imp-${jobId}`
}

export interface DraftRecord extends Trace {
  id: string
  type: 'entity.upsert'
  entity: 'categories' | 'modifierGroups' | 'items'
  data: PlainObject & { id: string }
}

interface DraftOptions {
  jobId: string
  at: string
  actor?: string
  deviceId?: string
}

const MAX_TAGS = 20

/**
 * The commands that create a reviewed menu. Rows are named by their place and commands by their content: created again,
 * nothing doubles, and a corrected line changes its own row.
 */
export function draftCommands(
  draft: Reviewed,
  { jobId, at, actor = 'owner', deviceId = 'console' }: DraftOptions,
): DraftRecord[] {
  const problems = validateDraft(draft)
  if (problems.length) refuseMenu(`${problems.length} line(s) to fix before creating`)
  const prefix = importPrefix(jobId)
  const records: DraftRecord[] = []
  const record = (entity: DraftRecord['entity'], place: string, data: DraftRecord['data']) => {
    const id = `${prefix}-${place}-${contentTag({ entity, data })}`
    records.push({ id, type: 'entity.upsert', entity, data, actor, deviceId, at })
  }
  /** The id of each category and group, by its key: a new one's, or that of the shop's own. */
  const ids = new Map<string, string>()
  const { categories, groups } = used(draft)

  for (const { key, name, action, existingId } of categories) {
    const index = draft.categories.findIndex((category) => category.key === key)
    const id = action === 'existing' && existingId ? existingId : `${prefix}-cat-${index}`
    ids.set(key, id)
    if (id !== existingId) record('categories', `cat-${index}`, { id, name: cleanText(name, 120), sortOrder: index })
  }
  for (const group of groups) {
    const { key, name, selection, min, max, action, existingId } = group
    const index = draft.groups.indexOf(group)
    const id = action === 'existing' && existingId ? existingId : `${prefix}-grp-${index}`
    ids.set(key, id)
    if (id === existingId) continue
    const options = group.options.map((option, place) => ({
      id: `${id}-o${place}`,
      name: cleanText(option.name, 120),
      price: option.price,
    }))
    record('modifierGroups', `grp-${index}`, { id, name: cleanText(name, 80), selection, min, max, options })
  }
  for (const item of draft.items.filter(isWritten)) {
    const place = `item-${item.line}`
    if (item.action === 'update' && item.existingId) {
      record('items', place, { id: item.existingId, price: item.price })
      continue
    }
    const id = `${prefix}-${place}`
    const description = cleanText(item.description, 1000)
    const variants = item.variants.map(({ name, price }, index) => ({
      id: `${id}-v${index}`,
      name: cleanText(name, 120),
      price,
    }))
    const modifierGroupIds = [...new Set(item.groupKeys.flatMap((key) => ids.get(key) ?? []))]
    record('items', place, {
      id,
      name: cleanText(item.name, 120),
      categoryId: ids.get(item.categoryKey),
      price: item.price,
      trackStock: false,
      ...(description && { description }),
      ...(variants.length && { variants }),
      ...(modifierGroupIds.length && { modifierGroupIds }),
      ...(item.tags.length && { tags: item.tags.slice(0, MAX_TAGS) }),
    })
  }
  return records
}

/**
 * The same content for a shop that moves from another system as a whole.
 * @public
 */
export function draftToMigration(draft: MenuDraft, { jobId, at }: Pick<DraftOptions, 'jobId' | 'at'>) {
  const { mode, proposal } = draft.charges
  return {
    version: 1,
    system: 'menu-ai',
    at,
    entities: draftCommands(draft, { jobId, at }).map(({ entity, data }) => ({ entity, data })),
    warnings: draft.warnings.map(({ code }) => code),
    decisions: mode
      ? [
          {
            ref: 'charges',
            reason: {
              fr: 'Mentions de taxes et service à confirmer.',
              en: 'Confirm the tax and service mentions.',
            },
            proposal: proposal ?? {},
          },
        ]
      : [],
    stockPolicy: 'count-on-cutover',
  }
}
