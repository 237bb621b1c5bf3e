import { isPlainObject, type PlainObject } from '../core/validate.ts'
import type { Category } from '../schemas/catalogue.ts'
import type { Item } from '../schemas/items.ts'
import type { ModifierGroup } from '../schemas/modifiers.ts'
import type { DraftCategory, DraftGroup, DraftItem, DraftOption, DraftSize, MenuDraft } from './menu-document.ts'
import { detectCharges, type ParsedPrice, parsePrice } from './menu-prices.ts'
import { cleanText, normName, readConfidence, readList, readPageNumber, refuseMenu } from './menu-reading.ts'
import { draftSummary } from './menu-review.ts'

/** Turns a transcribed menu into a draft, whose lines say what an import would do and which fields are doubtful. */

export const IMPORT_DRAFT_VERSION = 1
export const LOW_CONFIDENCE = 0.7
export const IMPORT_LIMITS = { categories: 100, items: 1000, sizes: 20, groups: 10, options: 50, tags: 10 }
const MAX_MENTIONS = 50
/** Nothing costs less than a thousand rupiah: a menu with only such prices leaves out the thousands. */
const THOUSAND = 1_000

interface MenuCatalogue {
  categories?: readonly Category[]
  items?: ReadonlyArray<Readonly<Item>>
  modifierGroups?: readonly ModifierGroup[]
}

type ParsedGroup = Pick<DraftGroup, 'name' | 'selection' | 'min' | 'max' | 'options'>

/** A line with its option groups, before lines with equal groups share them. */
interface MenuLine {
  item: DraftItem
  groups: ParsedGroup[]
}

/**
 * A printed price and the row that it belongs to. `isBase` is false for options: their prices don't tell if the menu
 * leaves out the thousands.
 */
interface PrintedPrice {
  item: DraftItem
  parsed: ParsedPrice
  isBase: boolean
  target: { price: number | null }
}

const addOnce = <T>(list: T[], entry: T) => {
  if (!list.includes(entry)) list.push(entry)
}
const isAbsent = (value: unknown) => value === undefined || value === null
const wholeOrZero = (value: unknown, max: number) =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= max ? (value as number) : 0

/** Adds the prices of the options to `printedPrices`. Null for a group without options. */
function readGroup(value: unknown, item: DraftItem, printedPrices: PrintedPrice[]): ParsedGroup | null {
  if (!isPlainObject(value)) return refuseMenu('An option group must be an object')
  const options = readList(value.options, 'options', IMPORT_LIMITS.options).flatMap((option): DraftOption[] => {
    const { name, price } = isPlainObject(option) ? option : {}
    const row: DraftOption = { name: cleanText(name, 120), price: null }
    if (!row.name) return []
    const isFree = isAbsent(price) || price === ''
    const parsed: ParsedPrice = isFree ? { ok: true, value: 0, explicit: true } : parsePrice(price)
    printedPrices.push({ item, parsed, isBase: false, target: row })
    return [row]
  })
  if (!options.length) return null
  const maxChoices = wholeOrZero(value.max, 100)
  const selection = value.selection === 'single' || maxChoices === 1 ? 'single' : 'multiple'
  const max = selection === 'single' ? 1 : maxChoices
  const min = Math.min(wholeOrZero(value.min, Number.MAX_SAFE_INTEGER), options.length, max || options.length)
  return { name: cleanText(value.name, 80) || item.name || '—', selection, min, max, options }
}

/** Adds the sizes to the item, and their prices to `printedPrices`. */
function readSizes(value: unknown, item: DraftItem, printedPrices: PrintedPrice[]): void {
  for (const [index, size] of readList(value, 'sizes', IMPORT_LIMITS.sizes).entries()) {
    const { name, price } = isPlainObject(size) ? size : {}
    const row: DraftSize = { key: `v${index}`, name: cleanText(name, 120) || `#${index + 1}`, price: null }
    item.variants.push(row)
    printedPrices.push({ item, parsed: parsePrice(price), isBase: true, target: row })
  }
}

function readTags(value: unknown): string[] {
  const tags = readList(value, 'tags', IMPORT_LIMITS.tags).map((tag) => cleanText(tag, 40).toLowerCase())
  return [...new Set(tags)].filter(Boolean)
}

function readLine(
  entry: PlainObject,
  position: Pick<DraftItem, 'line' | 'categoryKey' | 'page'>,
  lowConfidence: number,
): [MenuLine, PrintedPrice[]] {
  const scores = Object.entries(isPlainObject(entry.confidence) ? entry.confidence : {})
  const item: DraftItem = {
    key: `i${position.line}`,
    ...position,
    name: cleanText(entry.name, 120),
    description: cleanText(entry.description, 1000),
    price: null,
    variants: [],
    groupKeys: [],
    tags: readTags(entry.tags),
    low: scores.filter(([, score]) => readConfidence(score) < lowConfidence).map(([field]) => field),
    flags: [],
    include: true,
    action: 'create',
  }
  const page = readPageNumber(entry.page)
  if (page !== undefined) item.page = page
  if (!item.name) {
    item.error = 'IMPORT_NAME_MISSING'
    addOnce(item.low, 'name')
  }
  const sizes: PrintedPrice[] = []
  readSizes(entry.sizes, item, sizes)
  // A line without a price of its own takes that of its sizes.
  const isSized = isAbsent(entry.price) && sizes.length > 0
  const ownPrice: PrintedPrice[] = isSized
    ? []
    : [{ item, parsed: parsePrice(entry.price), isBase: true, target: item }]
  const options: PrintedPrice[] = []
  const groups = readList(entry.optionGroups, 'optionGroups', IMPORT_LIMITS.groups).flatMap(
    (group) => readGroup(group, item, options) ?? [],
  )
  return [{ item, groups }, [...ownPrice, ...sizes, ...options]]
}

/**
 * Writes the prices into their rows, times a thousand if the menu leaves out the thousands. Returns true if it does.
 * Marks unreadable and doubtful prices, and leaves out lines in a foreign currency.
 */
function writePrices(printedPrices: readonly PrintedPrice[]): boolean {
  const base = printedPrices.flatMap(({ parsed, isBase }) =>
    isBase && parsed.ok && parsed.value > 0 ? [parsed.value] : [],
  )
  const scaled = base.length > 0 && base.every((value) => value < THOUSAND)
  for (const { item, parsed, isBase, target } of printedPrices) {
    if (!parsed.ok) {
      if (parsed.code === 'IMPORT_FOREIGN_CURRENCY') {
        item.error = parsed.code
        item.include = false
      } else {
        item.error ??= parsed.code
      }
      addOnce(item.low, 'price')
      continue
    }
    const inThousands = scaled && !parsed.explicit
    if (inThousands) addOnce(item.flags, 'scaled')
    else if (isBase && !parsed.explicit && parsed.value > 0 && parsed.value < THOUSAND) addOnce(item.low, 'price')
    target.price = Math.round(parsed.value * (inThousands ? THOUSAND : 1))
  }
  return scaled
}

/** Takes the price of the cheapest size, if all sizes have one. Skips lines in a foreign currency. */
function completeItem(item: DraftItem): void {
  const prices = item.variants.flatMap(({ price }) => price ?? [])
  if (prices.length && prices.length === item.variants.length) item.price = Math.min(...prices)
  if (item.error === 'IMPORT_FOREIGN_CURRENCY') item.action = 'skip'
}

const isComparable = (item: DraftItem) => item.action !== 'skip' && normName(item.name) !== ''

/** Skips repeated lines. The same name at another price is marked as doubtful. */
function markDuplicates(items: readonly DraftItem[]): void {
  const keyBySignature = new Map<string, string>()
  const names = new Set<string>()
  for (const item of items.filter(isComparable)) {
    const name = normName(item.name)
    const sizes = item.variants.map((size) => [normName(size.name), size.price])
    const signature = JSON.stringify([name, item.price, sizes])
    const firstKey = keyBySignature.get(signature)
    if (firstKey !== undefined) {
      Object.assign(item, { duplicateOf: firstKey, include: false, action: 'skip' })
      item.flags.push('duplicate')
      continue
    }
    keyBySignature.set(signature, item.key)
    if (names.has(name) && !item.low.includes('name')) {
      item.low.push('name')
      item.flags.push('same-name')
    }
    names.add(name)
  }
}

const activeRows = <T extends object>(rows: readonly T[] | undefined): T[] =>
  (rows ?? []).filter((row: { active?: boolean; deleted_at?: unknown }) => row.active !== false && !row.deleted_at)

/** Marks lines that the shop already sells: an import changes only their price. */
function matchCatalogue(items: readonly DraftItem[], catalogue: MenuCatalogue): void {
  const itemByName = new Map<string, Item>()
  for (const item of activeRows(catalogue.items)) {
    const name = normName(item.name)
    if (!item.deleted && !itemByName.has(name)) itemByName.set(name, item)
  }
  for (const item of items.filter(isComparable)) {
    const name = normName(item.name)
    const match = itemByName.get(name)
    if (!match) continue
    // A second line with that name is another dish.
    itemByName.delete(name)
    item.existingId = match.id
    item.action = !item.variants.length && item.price === match.price ? 'unchanged' : 'update'
    if (item.variants.length) item.flags.push('sizes-kept')
  }
}

/** Names in other scripts normalize to nothing, so they are compared as written. */
const signatureName = (name: string) => normName(name) || name.toLowerCase()

const groupSignature = ({ name, selection, min, max, options }: ParsedGroup) =>
  JSON.stringify([signatureName(name), selection, min, max, options.map((row) => [signatureName(row.name), row.price])])

/** Lets lines with the same options share one group, which may be an existing one of the shop. */
function mergeGroups(lines: readonly MenuLine[], catalogue: MenuCatalogue): DraftGroup[] {
  const storedIds = new Map(
    activeRows(catalogue.modifierGroups).map(
      ({ id, name, selection = 'multiple', min = 0, max = 0, options }) =>
        [groupSignature({ name, selection, min, max, options }), id] as const,
    ),
  )
  const merged = new Map<string, DraftGroup>()
  for (const { item, groups } of lines) {
    for (const parsedGroup of groups) {
      const signature = groupSignature(parsedGroup)
      const existingId = storedIds.get(signature)
      const group = merged.get(signature) ?? {
        key: `g${merged.size}`,
        ...parsedGroup,
        itemKeys: [],
        action: existingId ? 'existing' : 'create',
        ...(existingId && { existingId }),
      }
      merged.set(signature, group)
      group.itemKeys.push(item.key)
      item.groupKeys.push(group.key)
    }
  }
  return [...merged.values()]
}

export function normalizeMenu(
  extraction: unknown,
  { catalog = {}, lowConfidence = LOW_CONFIDENCE }: { catalog?: MenuCatalogue; lowConfidence?: number } = {},
): MenuDraft {
  if (!isPlainObject(extraction)) return refuseMenu('The extraction must be an object')
  const categoryIdByName = new Map(
    activeRows(catalog.categories).map((category) => [normName(category.name), category.id]),
  )
  const mentions = [...readList(extraction.mentions, 'mentions', MAX_MENTIONS)]
  const categories: DraftCategory[] = []
  const lines: MenuLine[] = []
  const printedPrices: PrintedPrice[] = []

  for (const [index, value] of readList(extraction.categories, 'categories', IMPORT_LIMITS.categories).entries()) {
    if (!isPlainObject(value)) return refuseMenu(`categories[${index}] must be an object`)
    const name = cleanText(value.name, 120)
    const key = normName(name)
    const existingId = key ? categoryIdByName.get(key) : undefined
    const page = readPageNumber(value.page)
    const category: DraftCategory = {
      key: `c${index}`,
      name: name || '—',
      ...(page !== undefined && { page }),
      action: existingId ? 'existing' : 'create',
      ...(existingId && { existingId }),
      low: readConfidence(value.confidence) < lowConfidence ? ['name'] : [],
    }
    categories.push(category)
    mentions.push(value.note)
    for (const entry of readList(value.items, `categories[${index}].items`, IMPORT_LIMITS.items)) {
      if (!isPlainObject(entry)) return refuseMenu('An item must be an object')
      if (lines.length >= IMPORT_LIMITS.items) refuseMenu(`At most ${IMPORT_LIMITS.items} items`)
      const position = { line: lines.length, categoryKey: category.key, ...(page !== undefined && { page }) }
      const [line, prices] = readLine(entry, position, lowConfidence)
      lines.push(line)
      printedPrices.push(...prices)
      mentions.push(entry.note)
    }
  }

  const scaled = writePrices(printedPrices)
  const items = lines.map(({ item }) => item)
  for (const item of items) completeItem(item)
  markDuplicates(items)
  matchCatalogue(items, catalog)
  const groups = mergeGroups(lines, catalog)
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
