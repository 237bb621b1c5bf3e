/*
 * Checks a menu draft after its review and turns the lines marked for import into upsert commands
 * with repeatable ids. `validateDraft` runs first inside `draftCommands`, and a single problem
 * stops everything before a record is made. Categories and option groups come before items,
 * because a map filled on the way translates their draft keys into the row ids that items refer
 * to. `draftSummary` counts the same selection of lines for display, and `draftToMigration` wraps
 * the same commands in another format.
 */
import type { ErrorCode } from '../core/errors.ts'
import { MAX_MONEY, type PlainObject } from '../core/validate.ts'
import type { Trace } from '../state/command.ts'
import type { DraftCategory, DraftGroup, DraftItem, DraftSummary, MenuDraft } from './menu-document.ts'
import { cleanText, MenuError, refuseMenu } from './menu-reading.ts'

/** Validates a reviewed menu, and turns it into the commands that create it. */

type ReviewedMenu = Pick<MenuDraft, 'categories' | 'items' | 'groups'>

export interface DraftProblem {
  /**
   * Key of the menu line to fix, also when the fault is in an option group that the line uses.
   */
  key: string
  code: ErrorCode
}

const isImported = ({ include, action }: DraftItem) => include && (action === 'create' || action === 'update')
/**
 * Fractions, null and NaN fail here, so a price that is still missing is reported as unreadable.
 */
const isPrice = (price: unknown) =>
  Number.isSafeInteger(price) && (price as number) >= 0 && (price as number) <= MAX_MONEY

/** The categories and option groups of the lines that are imported. */
function usedParts({ categories, items, groups }: ReviewedMenu): { categories: DraftCategory[]; groups: DraftGroup[] } {
  const imported = items.filter(isImported)
  return {
    categories: categories.filter(({ key }) => imported.some((item) => item.categoryKey === key)),
    groups: groups.filter(({ key }) => imported.some((item) => item.groupKeys.includes(key))),
  }
}

/**
 * The counts may overlap: an unchanged line that isn't included is both `unchanged` and `skipped`.
 * `items` is the sum of `create` and `update`, while `low` also covers included lines that aren't
 * imported.
 */
export function draftSummary(draft: ReviewedMenu): DraftSummary {
  const imported = draft.items.filter(isImported)
  const { categories, groups } = usedParts(draft)
  return {
    items: imported.length,
    create: imported.filter(({ action }) => action === 'create').length,
    update: imported.filter(({ action }) => action === 'update').length,
    unchanged: draft.items.filter(({ action }) => action === 'unchanged').length,
    skipped: draft.items.filter(({ include, action }) => !include || action === 'skip').length,
    categories: categories.filter(({ action }) => action === 'create').length,
    groups: groups.filter(({ action }) => action === 'create').length,
    low: draft.items.filter(({ include, low }) => include && low.length).length,
  }
}

/**
 * Returns the first fault found. A stored price error is passed over here because the price itself
 * is tested below, so a corrected price clears it.
 */
function lineProblem(item: DraftItem, categories: readonly DraftCategory[]): ErrorCode | null {
  // The owner may have entered a missing name or price since.
  if (item.error && item.error !== 'IMPORT_PRICE_UNREADABLE' && !(item.error === 'IMPORT_NAME_MISSING' && item.name)) {
    return item.error
  }
  if (!cleanText(item.name, 120)) return 'IMPORT_NAME_MISSING'
  // A line without variants passes, as `every` is true for an empty list.
  const sizes = item.variants.every(({ name, price }) => isPrice(price) && cleanText(name, 120))
  if (!isPrice(item.price) || !sizes) return 'IMPORT_PRICE_UNREADABLE'
  // `draftCommands` relies on this: with an unknown key, the item would get no `categoryId`.
  return categories.some(({ key }) => key === item.categoryKey) ? null : 'IMPORT_DRAFT_INVALID'
}

/** Lists the problems that prevent creating the menu. */
export function validateDraft({ categories, items, groups }: ReviewedMenu): DraftProblem[] {
  const imported = items.filter(isImported)
  const lines = imported.flatMap((item): DraftProblem[] => {
    const code = lineProblem(item, categories)
    return code ? [{ key: item.key, code }] : []
  })
  // A bad option price is reported on the imported lines that use the group, so one line can
  // appear several times. The link is read from `itemKeys` here but from `groupKeys` in
  // `usedParts`: an edit has to keep both in step.
  const unpriced = groups
    .filter(({ options }) => options.some(({ price }) => !isPrice(price)))
    .flatMap(({ itemKeys }) => itemKeys.filter((key) => imported.some((item) => item.key === key)))
  return [...lines, ...unpriced.map((key) => ({ key, code: 'IMPORT_PRICE_UNREADABLE' as const }))]
}

function sortKeys(value: unknown): unknown {
  // Arrays keep their order, so swapping two options changes the tag, while swapping two keys of
  // an object doesn't.
  if (Array.isArray(value)) return value.map(sortKeys)
  if (typeof value !== 'object' || value === null) return value
  const entries = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))
  return Object.fromEntries(entries.map(([key, member]) => [key, sortKeys(member)]))
}

/** A hash of eight hexadecimal digits, which ignores the order of keys. */
export function contentTag(value: unknown): string {
  let hash = 0x811c9dc5
  for (const character of JSON.stringify(sortKeys(value))) {
    // `Math.imul` keeps the product within 32 bits. An ordinary multiplication would lose its low
    // digits above 2^53 and give another tag.
    hash = Math.imul(hash ^ (character.codePointAt(0) ?? 0), 0x01000193)
  }
  // The shift makes the number unsigned, or half of the hashes would print with a minus sign.
  // Padding turns "abc" into "00000abc".
  return (hash >>> 0).toString(16).padStart(8, '0')
}

/** The common prefix of all ids that an import creates. */
export function importPrefix(jobId: unknown): string {
  // The pattern allows no hyphen, so in `imp-ab12-cat-0` the job id ends at the second one.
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
 * The commands that create a reviewed menu. Row ids come from the position and command ids from the content: running
 * them again duplicates nothing, and a corrected line changes its own row.
 */
export function draftCommands(
  draft: ReviewedMenu,
  { jobId, at, actor = 'owner', deviceId = 'console' }: DraftOptions,
): DraftRecord[] {
  const problems = validateDraft(draft)
  if (problems.length) refuseMenu(`${problems.length} line(s) to fix before creating`)
  const prefix = importPrefix(jobId)
  const records: DraftRecord[] = []
  const addRecord = (entity: DraftRecord['entity'], position: string, data: DraftRecord['data']) => {
    // The hash covers the entity and its data, not `at` or `actor`: a later run with the same
    // content yields the same command id.
    const id = `${prefix}-${position}-${contentTag({ entity, data })}`
    records.push({ id, type: 'entity.upsert', entity, data, actor, deviceId, at })
  }
  /** Ids of the new and existing categories and groups, by their key in the draft. */
  const ids = new Map<string, string>()
  const { categories, groups } = usedParts(draft)

  for (const { key, name, action, existingId } of categories) {
    // The index comes from the whole draft, not from the used categories. Leaving out the lines of
    // one category therefore doesn't shift the ids of the others.
    const index = draft.categories.findIndex((category) => category.key === key)
    const id = action === 'existing' && existingId ? existingId : `${prefix}-cat-${index}`
    ids.set(key, id)
    // An existing category is only entered in `ids`; it gets no command, so its name and order
    // stay.
    if (id !== existingId) addRecord('categories', `cat-${index}`, { id, name: cleanText(name, 120), sortOrder: index })
  }
  for (const group of groups) {
    const { key, name, selection, min, max, action, existingId } = group
    // `indexOf` compares by identity, which works because `usedParts` filters the draft's own
    // group objects without copying them.
    const index = draft.groups.indexOf(group)
    const id = action === 'existing' && existingId ? existingId : `${prefix}-grp-${index}`
    ids.set(key, id)
    if (id === existingId) continue
    // Option ids follow the place in the list, as in `imp-ab12-grp-1-o0`: an option inserted at
    // the top takes over the id of the former first one.
    const options = group.options.map((option, place) => ({
      id: `${id}-o${place}`,
      name: cleanText(option.name, 120),
      price: option.price,
    }))
    addRecord('modifierGroups', `grp-${index}`, { id, name: cleanText(name, 80), selection, min, max, options })
  }
  for (const item of draft.items.filter(isImported)) {
    const position = `item-${item.line}`
    if (item.action === 'update' && item.existingId) {
      // An update sends just the price. Other edits to the line, such as its name or variants,
      // aren't part of the command.
      addRecord('items', position, { id: item.existingId, price: item.price })
      continue
    }
    const id = `${prefix}-${position}`
    const description = cleanText(item.description, 1000)
    const variants = item.variants.map(({ name, price }, index) => ({
      id: `${id}-v${index}`,
      name: cleanText(name, 120),
      price,
    }))
    // Keys without an id are dropped. The set removes duplicates, since two draft groups can point
    // to the same existing group.
    const modifierGroupIds = [...new Set(item.groupKeys.flatMap((key) => ids.get(key) ?? []))]
    // Empty descriptions, variants, groups and tags are omitted rather than sent as empty values:
    // spreading "" or 0 adds no field.
    addRecord('items', position, {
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

/** The reviewed menu in the format for shops that move here from another system. @public */
export function draftToMigration(draft: MenuDraft, { jobId, at }: Pick<DraftOptions, 'jobId' | 'at'>) {
  // A conflict has a mode but no proposal, so it still yields a decision, with an empty proposal.
  // Without a mode there is nothing to decide.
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
