import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Category } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import type { DraftCategory, DraftGroup, DraftItem, DraftOption, DraftSize, MenuDraft } from './menu-document.ts'
import { detectCharges, type ParsedPrice, parsePrice } from './menu-prices.ts'
import { cleanText, listOf, normName, pageOf, refuseMenu, scoreOf } from './menu-reading.ts'
import { draftSummary } from './menu-review.ts'

/** Turns a transcribed menu into a draft in which every line carries its decision and its doubts. */

export const IMPORT_DRAFT_VERSION = 1
export const LOW_CONFIDENCE = 0.7
export const IMPORT_LIMITS = { categories: 100, items: 1000, sizes: 20, groups: 10, options: 50, tags: 10 }
const MAX_MENTIONS = 50
/** No café sells for less than a thousand rupiah: a menu with such prices alone leaves the thousands out. */
const THOUSAND = 1_000

interface MenuCatalogue {
  categories?: readonly Category[]
  items?: ReadonlyArray<Readonly<Item>>
  modifierGroups?: readonly ModifierGroup[]
}

type ReadGroup = Pick<DraftGroup, 'name' | 'selection' | 'min' | 'max' | 'options'>

/** A line with the choices that belong to it alone, until lines share them. */
interface Line {
  item: DraftItem
  groups: ReadGroup[]
}

/** A printed price and where it belongs; those of options don't tell how the menu writes thousands. */
interface Printed {
  item: DraftItem
  parsed: ParsedPrice
  isBase: boolean
  target: { price: number | null }
}

const mark = <T>(list: T[], entry: T) => {
  if (!list.includes(entry)) list.push(entry)
}
const isAbsent = (value: unknown) => value === undefined || value === null
const wholeOr0 = (value: unknown, most: number) =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= most ? (value as number) : 0

function readGroup(value: unknown, item: DraftItem, printed: Printed[]): ReadGroup | null {
  if (!isPlainObject(value)) return refuseMenu('An option group must be an object')
  const options = listOf(value.options, 'options', IMPORT_LIMITS.options).flatMap((option): DraftOption[] => {
    const { name, price } = isPlainObject(option) ? option : {}
    const row: DraftOption = { name: cleanText(name, 120), price: null }
    if (!row.name) return []
    const isFree = isAbsent(price) || price === ''
    const parsed: ParsedPrice = isFree ? { ok: true, value: 0, explicit: true } : parsePrice(price)
    printed.push({ item, parsed, isBase: false, target: row })
    return [row]
  })
  if (!options.length) return null
  const most = wholeOr0(value.max, 100)
  const selection = value.selection === 'single' || most === 1 ? 'single' : 'multiple'
  const max = selection === 'single' ? 1 : most
  const min = Math.min(wholeOr0(value.min, Number.MAX_SAFE_INTEGER), options.length, max || options.length)
  return { name: cleanText(value.name, 80) || item.name || '—', selection, min, max, options }
}

function readSizes(value: unknown, item: DraftItem, printed: Printed[]): void {
  for (const [index, size] of listOf(value, 'sizes', IMPORT_LIMITS.sizes).entries()) {
    const { name, price } = isPlainObject(size) ? size : {}
    const row: DraftSize = { key: `v${index}`, name: cleanText(name, 120) || `#${index + 1}`, price: null }
    item.variants.push(row)
    printed.push({ item, parsed: parsePrice(price), isBase: true, target: row })
  }
}

function readTags(value: unknown): string[] {
  const tags = listOf(value, 'tags', IMPORT_LIMITS.tags).map((tag) => cleanText(tag, 40).toLowerCase())
  return [...new Set(tags)].filter(Boolean)
}

function readLine(
  entry: PlainObject,
  place: Pick<DraftItem, 'line' | 'categoryKey' | 'page'>,
  low: number,
): [Line, Printed[]] {
  const scores = Object.entries(isPlainObject(entry.confidence) ? entry.confidence : {})
  const item: DraftItem = {
    key: `i${place.line}`,
    ...place,
    name: cleanText(entry.name, 120),
    description: cleanText(entry.description, 1000),
    price: null,
    variants: [],
    groupKeys: [],
    tags: readTags(entry.tags),
    low: scores.filter(([, score]) => scoreOf(score) < low).map(([field]) => field),
    flags: [],
    include: true,
    action: 'create',
  }
  const page = pageOf(entry.page)
  if (page !== undefined) item.page = page
  if (!item.name) {
    item.error = 'IMPORT_NAME_MISSING'
    mark(item.low, 'name')
  }
  const sizes: Printed[] = []
  readSizes(entry.sizes, item, sizes)
  // A line without a price of its own takes that of its sizes.
  const isSized = isAbsent(entry.price) && sizes.length > 0
  const own: Printed[] = isSized ? [] : [{ item, parsed: parsePrice(entry.price), isBase: true, target: item }]
  const options: Printed[] = []
  const groups = listOf(entry.optionGroups, 'optionGroups', IMPORT_LIMITS.groups).flatMap(
    (group) => readGroup(group, item, options) ?? [],
  )
  return [{ item, groups }, [...own, ...sizes, ...options]]
}

/** Writes each price where it belongs, in thousands where the menu left them out. Returns whether it did. */
function settlePrices(printed: readonly Printed[]): boolean {
  const base = printed.flatMap(({ parsed, isBase }) => (isBase && parsed.ok && parsed.value > 0 ? [parsed.value] : []))
  const scaled = base.length > 0 && base.every((value) => value < THOUSAND)
  for (const { item, parsed, isBase, target } of printed) {
    if (!parsed.ok) {
      if (parsed.code === 'IMPORT_FOREIGN_CURRENCY') {
        item.error = parsed.code
        item.include = false
      } else {
        item.error ??= parsed.code
      }
      mark(item.low, 'price')
      continue
    }
    const inThousands = scaled && !parsed.explicit
    if (inThousands) mark(item.flags, 'scaled')
    else if (isBase && !parsed.explicit && parsed.value > 0 && parsed.value < THOUSAND) mark(item.low, 'price')
    target.price = Math.round(parsed.value * (inThousands ? THOUSAND : 1))
  }
  return scaled
}

function settleSizes(item: DraftItem): void {
  const prices = item.variants.flatMap(({ price }) => price ?? [])
  if (prices.length && prices.length === item.variants.length) item.price = Math.min(...prices)
  if (item.error === 'IMPORT_FOREIGN_CURRENCY') item.action = 'skip'
}

const isJudged = (item: DraftItem) => item.action !== 'skip' && normName(item.name) !== ''

/** The same line printed twice is taken once; the same name at another price is worth a look. */
function markDuplicates(items: readonly DraftItem[]): void {
  const lines = new Map<string, string>()
  const names = new Set<string>()
  for (const item of items.filter(isJudged)) {
    const name = normName(item.name)
    const sizes = item.variants.map((size) => [normName(size.name), size.price])
    const signature = JSON.stringify([name, item.price, sizes])
    const first = lines.get(signature)
    if (first !== undefined) {
      Object.assign(item, { duplicateOf: first, include: false, action: 'skip' })
      item.flags.push('duplicate')
      continue
    }
    lines.set(signature, item.key)
    if (names.has(name) && !item.low.includes('name')) {
      item.low.push('name')
      item.flags.push('same-name')
    }
    names.add(name)
  }
}

const live = <T extends object>(rows: readonly T[] | undefined): T[] =>
  (rows ?? []).filter((row: { active?: boolean; deleted_at?: unknown }) => row.active !== false && !row.deleted_at)

/** Finds the lines that the shop sells already: an import changes their price, and nothing else. */
function matchCatalogue(items: readonly DraftItem[], catalogue: MenuCatalogue): void {
  const sold = new Map<string, Item>()
  for (const item of live(catalogue.items)) {
    const name = normName(item.name)
    if (!item.deleted && !sold.has(name)) sold.set(name, item)
  }
  for (const item of items.filter(isJudged)) {
    const name = normName(item.name)
    const match = sold.get(name)
    if (!match) continue
    // A second line of that name is another dish.
    sold.delete(name)
    item.existingId = match.id
    item.action = !item.variants.length && item.price === match.price ? 'unchanged' : 'update'
    if (item.variants.length) item.flags.push('sizes-kept')
  }
}

/** Names in another script are told apart as they are written. */
const signatureName = (name: string) => normName(name) || name.toLowerCase()

const groupSignature = ({ name, selection, min, max, options }: ReadGroup) =>
  JSON.stringify([signatureName(name), selection, min, max, options.map((row) => [signatureName(row.name), row.price])])

/** Lines with the same choices share one group, the shop's own where it has it. */
function shareGroups(lines: readonly Line[], catalogue: MenuCatalogue): DraftGroup[] {
  const stored = new Map(
    live(catalogue.modifierGroups).map(
      ({ id, name, selection = 'multiple', min = 0, max = 0, options }) =>
        [groupSignature({ name, selection, min, max, options }), id] as const,
    ),
  )
  const shared = new Map<string, DraftGroup>()
  for (const { item, groups } of lines) {
    for (const read of groups) {
      const signature = groupSignature(read)
      const existingId = stored.get(signature)
      const group = shared.get(signature) ?? {
        key: `g${shared.size}`,
        ...read,
        itemKeys: [],
        action: existingId ? 'existing' : 'create',
        ...(existingId && { existingId }),
      }
      shared.set(signature, group)
      group.itemKeys.push(item.key)
      item.groupKeys.push(group.key)
    }
  }
  return [...shared.values()]
}

export function normalizeMenu(
  extraction: unknown,
  { catalog = {}, lowConfidence = LOW_CONFIDENCE }: { catalog?: MenuCatalogue; lowConfidence?: number } = {},
): MenuDraft {
  if (!isPlainObject(extraction)) return refuseMenu('The extraction must be an object')
  const known = new Map(live(catalog.categories).map((category) => [normName(category.name), category.id]))
  const mentions = [...listOf(extraction.mentions, 'mentions', MAX_MENTIONS)]
  const categories: DraftCategory[] = []
  const lines: Line[] = []
  const printed: Printed[] = []

  for (const [index, value] of listOf(extraction.categories, 'categories', IMPORT_LIMITS.categories).entries()) {
    if (!isPlainObject(value)) return refuseMenu(`categories[${index}] must be an object`)
    const name = cleanText(value.name, 120)
    const key = normName(name)
    const existingId = key ? known.get(key) : undefined
    const page = pageOf(value.page)
    const category: DraftCategory = {
      key: `c${index}`,
      name: name || '—',
      ...(page !== undefined && { page }),
      action: existingId ? 'existing' : 'create',
      ...(existingId && { existingId }),
      low: scoreOf(value.confidence) < lowConfidence ? ['name'] : [],
    }
    categories.push(category)
    mentions.push(value.note)
    for (const entry of listOf(value.items, `categories[${index}].items`, IMPORT_LIMITS.items)) {
      if (!isPlainObject(entry)) return refuseMenu('An item must be an object')
      if (lines.length >= IMPORT_LIMITS.items) refuseMenu(`At most ${IMPORT_LIMITS.items} items`)
      const place = { line: lines.length, categoryKey: category.key, ...(page !== undefined && { page }) }
      const [line, prices] = readLine(entry, place, lowConfidence)
      lines.push(line)
      printed.push(...prices)
      mentions.push(entry.note)
    }
  }

  const scaled = settlePrices(printed)
  const items = lines.map(({ item }) => item)
  for (const item of items) settleSizes(item)
  markDuplicates(items)
  matchCatalogue(items, catalog)
  const groups = shareGroups(lines, catalog)
  for (const item of items) item.low.sort()
  const draft = { version: IMPORT_DRAFT_VERSION, categories, items, groups }
  return {
    ...draft,
    charges: detectCharges(mentions.map((mention) => cleanText(mention, 200)).filter(Boolean)),
    scaled,
    warnings: scaled ? [{ code: 'IMPORT_PRICES_SCALED' }] : [],
    summary: draftSummary(draft),
  }
}
