/*
 * Exports the items as a CSV download and imports them from a file that the user picks. An import
 * decodes the file, checks its text against the current state and shows the outcome in a dialog,
 * whose submit button sends the changed rows. If the headings aren't known but can be guessed,
 * another dialog asks first. The decoded text is shared by these steps, so that it can be read
 * again with corrections without picking the file again.
 */
import { itemsCSV } from '../../shared/catalogue/item-csv.ts'
import { Fault } from '../../shared/core/errors.ts'
import { rowById } from '../../shared/core/row-index.ts'
import { findById } from '../../shared/core/validate.ts'
import type { Item } from '../../shared/schemas/items.ts'
import { type ItemImport, itemImport } from '../../shared/setup/item-import.ts'
import { nameOfStore } from '../../shared/state/store-name.ts'
import { stockOf } from '../../shared/stock/ledger.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { dayOf } from '../client/page-memory.ts'
import { type TextKey, t } from '../i18n.ts'
import { download, pickFile } from '../shell/files.ts'
import { type Content, html, type Markup } from '../ui/html.ts'
import { ghost } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { type ListColumn, table } from '../ui/tables.ts'

/** Exports and imports the catalogue as CSV. All rows are checked before any is written. */

const MAX_BYTES = 10 * 1024 * 1024
const MAX_SHOWN_ERRORS = 50
const MAX_SHOWN_ROWS = 20
/**
 * These three limits only shorten what the dialog shows. Counts and the import itself use the full
 * lists.
 */
const MAX_SHOWN_NAMES = 8
/** Labels of the columns in the item form. */
const COLUMN_LABELS: Record<string, TextKey | undefined> = {
  name: 'item.name',
  price: 'item.price',
  cost: 'item.cost',
  category: 'common.category',
  trackStock: 'item.trackStock',
  variants: 'item.variants',
  stock: 'import.stock',
  sku: 'item.sku',
  barcode: 'item.barcode',
}

/**
 * Spreadsheets and earlier tills may save as UTF-16 or, on Windows, as windows-1252 instead of UTF-8. UTF-16 begins
 * with a byte order mark, or with a letter of which one byte is 0.
 */
export function decodeTable(bytes: Uint8Array): string {
  const [first, second] = bytes
  // The letter n is 6E 00 in little-endian and 00 6E in big-endian order, so the place of the 0
  // gives the order. This must precede UTF-8, which accepts 0 bytes as valid. An empty file has
  // neither byte and goes on to UTF-8.
  if (first === 0xff || second === 0) return new TextDecoder('utf-16le').decode(bytes)
  if (first === 0xfe || first === 0) return new TextDecoder('utf-16be').decode(bytes)
  try {
    // Without fatal, invalid bytes would turn into replacement characters, and the fallback would
    // never run.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    // Comes last because it accepts any bytes: UTF-8 text would pass here too, with its accents
    // garbled.
    return new TextDecoder('windows-1252').decode(bytes)
  }
}

/** Explains how to change existing items: the price lists of suppliers have their codes, but no ids. */
export function takenCodesNotice({ errors }: Pick<ItemImport, 'errors'>): Markup | false {
  // Compares the key of the fault, which doesn't depend on the language of the message.
  const isTaken = errors.some(({ error }) => error instanceof Fault && error.key === 'csv.codeUsedOther')
  return isTaken && notice(t('import.changeExisting'))
}

type CsvClient = Pick<Client, 'state' | 'page' | 'uid' | 'now' | 'money' | 'command' | 'errorText' | OpensSheets>

export function createItemsCSV(client: CsvClient) {
  function exportItems(): void {
    const name = `tobrena-${t('export.file.catalog')}-${dayOf(client.now())}.csv`
    download(document, name, itemsCSV(client.state.items), 'text/csv;charset=utf-8')
    client.toast(t('export.done'))
  }

  function summaryNotice({ items, errors, count, categories }: ItemImport): Markup {
    const variants = items.reduce((sum, item) => sum + (item.variants?.length ?? 0), 0)
    // Variants and new categories are mentioned only if there are some. The number of valid items
    // is given even if it is 0.
    const counts = [
      t('import.valid', { count: items.length }),
      variants > 0 && t('import.variants', { count: variants }),
      categories.length > 0 && t('import.newCategories', { count: categories.length }),
    ]
    const text = `${t('import.read', { count })} ${counts.filter(Boolean).join(', ')}. ${t('import.errors', { count: errors.length })} ${t('import.atomic')}`
    return notice(text, errors.length ? 'error' : 'ok')
  }

  /** Warns of new items without stock, which would be sold out from the start. */
  function outOfStockNotice({ items }: ItemImport): Markup | false {
    const { state, page } = client
    // Looks at the item as the import would leave it, so an opening count in the file prevents the
    // warning.
    const isOut = (item: Item) => item.trackStock !== false && stockOf(item, page.activeStore) <= 0
    // A shop that allows negative stock can sell uncounted items anyway. Items whose id exists
    // already are left out, as they aren't new.
    const count = state.settings.allowNegativeStock
      ? 0
      : items.filter((item) => !rowById(state.items, item.id) && isOut(item)).length
    return count > 0 && notice(t('import.uncounted', { count }))
  }

  function namesNotice(text: 'import.namesakes' | 'import.priceless', allNames: readonly string[]): Markup | false {
    const shownNames = allNames.slice(0, MAX_SHOWN_NAMES)
    // Nine names give the first eight and '…', while the count in the text still says 9.
    const names = [...shownNames, ...(allNames.length > shownNames.length ? ['…'] : [])].join(', ')
    return shownNames.length > 0 && notice(t(text, { count: allNames.length, names }), 'warn')
  }

  /** Warns of new items with a name that exists: importing a price list again would duplicate all its items. */
  const namesakesNotice = ({ namesakes }: ItemImport) => namesNotice('import.namesakes', namesakes)

  /** Warns of items without a price: an empty cell means 0, and the till would give them away. */
  function freeItemsNotice({ rows, items }: ItemImport): Markup | false {
    // The rows hold only what would change, so a free item that stays as it is causes no warning.
    const changedIds = new Set(rows.map(({ id }) => id))
    // Items with variants are left out, since their own price doesn't count. A price chosen at the
    // sale isn't a missing one.
    const isFree = ({ id, price, variablePrice, variants }: Item) =>
      changedIds.has(id) && !price && !variablePrice && !variants?.length
    return namesNotice(
      'import.priceless',
      items.filter(isFree).map(({ name }) => name),
    )
  }

  /** Warns of counts in the file that aren't imported. */
  function keptStockNotice({ stockKept }: ItemImport): Markup | false {
    return stockKept > 0 && notice(t('import.stockKept', { count: stockKept }))
  }

  /** If the headings were corrected, errors name columns by their labels in the form. */
  function errorList({ errors }: ItemImport, usesHints: boolean): Content {
    if (!errors.length) return null
    const lines = errors.slice(0, MAX_SHOWN_ERRORS).map(({ row, error, cell }) => {
      // Only faults that name a column known to the form get a label. Other errors keep their
      // wording.
      const field = usesHints && error instanceof Fault && COLUMN_LABELS[error.values.key ?? '']
      // Builds a new fault, so that the errors of the result stay unchanged. Key and other values
      // are kept, and so is the kind of message.
      const labelledError = field ? new Fault(error.key, { ...error.values, key: t(field) }) : error
      const message = [
        client.errorText(labelledError),
        cell && t('import.writeAs', { typed: cell.typed, write: cell.suggestion }),
      ]
        .filter(Boolean)
        .join(' ')
      return html`<li>${t('import.rowError', { row, message })}</li>`
    })
    // With 60 errors, 50 are listed and a last line counts the other 10.
    const hiddenCount = errors.length - lines.length
    return html`<ul class="import-errors">${lines}${hiddenCount > 0 && html`<li>${t('import.moreErrors', { count: hiddenCount })}</li>`}</ul>`
  }

  function previewColumns(categories: ItemImport['categories']): readonly ListColumn<Item>[] {
    const findExisting = ({ id }: Item) => rowById(client.state.items, id)
    // Categories that the file adds aren't in the state until the import is done, so the file's
    // own come first.
    const findCategory = ({ categoryId }: Item) =>
      findById(categories, categoryId) ?? findById(client.state.categories, categoryId)
    function priceCell(item: Item): Content {
      if (item.variablePrice) return t('import.freePrice')
      const existing = findExisting(item)
      // The old price is struck through only if it differs. A new item has none to show.
      const oldPrice = existing && existing.price !== item.price && html`<s>${client.money(existing.price)}</s> `
      return html`${oldPrice}${client.money(item.price)}`
    }
    return [
      {
        label: t('common.item'),
        card: 'title',
        cell: ({ name, variants = [] }) =>
          html`<b>${name}</b>${variants.length > 0 && html`<small>${t('import.variants', { count: variants.length })}</small>`}`,
      },
      { label: t('common.category'), optional: true, cell: (item) => findCategory(item)?.name ?? '—' },
      {
        label: 'SKU',
        named: true,
        // An item without a code of its own may have them on its variants, so a dash would mislead
        // there.
        cell: ({ sku, variants }) => sku || (variants?.length ? t('import.perVariant') : '—'),
      },
      { label: t('import.price'), card: 'amount', cell: priceCell },
      {
        label: t('import.action'),
        named: true,
        cell: (item) => t(findExisting(item) ? 'import.update' : 'import.create'),
      },
    ]
  }

  /** Shows only the items that the file changes. */
  function preview({ rows, items, categories, stockKept }: ItemImport): Content {
    if (!items.length) return null
    const changedIds = new Set(rows.map(({ id }) => id))
    const changedItems = items.filter(({ id }) => changedIds.has(id))
    // If counts were left out, keptStockNotice already says so, and calling the file unchanged as
    // well would confuse.
    if (!changedItems.length) return stockKept ? null : html`<p>${t('import.unchanged')}</p>`
    return [
      table(previewColumns(categories), changedItems.slice(0, MAX_SHOWN_ROWS)),
      changedItems.length > MAX_SHOWN_ROWS && html`<p class="muted">${t('import.previewLimit')}</p>`,
    ]
  }

  /** Shows how unknown headings would be read, for the owner to confirm. */
  const offerHeadings = (fault: Fault) => {
    // Reads the same text once more, this time accepting the suggested columns, and goes on to the
    // usual review.
    const submit = () => reviewImport(true)
    const headings = String(fault.values.columns)
    // Turns “Preis” → price, “Farbe” into a text for the owner: price becomes its label in the
    // form, and “Farbe”, whose closing quote has no arrow after it, is marked as left out.
    const columns = headings
      .replace(/→ (\w+)/g, (_, name) => `→ ${COLUMN_LABELS[name] ? t(COLUMN_LABELS[name]) : name}`)
      .replace(/”(?=,|$)/g, `” → ${t('import.leftOut')}`)
    // Searches the original text, because the columns above have labels in place of 'stock'. No
    // match gives undefined, which differs from a blank heading.
    const [, stock] = /“([^”]*)” → stock\b/.exec(headings) ?? []
    // The active store is named because reviewImport books opening stock there.
    const store = nameOfStore(client.state, client.page.activeStore)
    const body = [
      notice(t('import.headings', { columns })),
      stock !== undefined && html`<p>${t('import.opening', { column: stock, store })}</p>`,
    ]
    client.showModal(t('import.title'), html`${body}`, submit, {
      kind: 'dialog',
      name: 'import-headings',
      submit: t('import.readSo'),
    })
  }

  // The text of the file picked last. Both ways of reading with corrections depend on it, so it
  // must be set before any review.
  let importedText = ''

  function reviewImport(usesHints = false): void {
    const { state, page, uid } = client
    // Throws if the headings can't be read. On the first reading, importItems catches this and may
    // offer the suggested ones.
    const result = itemImport(importedText, state, { uid, at: client.now(), usesHints, storeId: page.activeStore })
    const { rows, errors, categories } = result
    // A single error blocks the whole file. So does a file that changes nothing, as it has no rows
    // to send.
    const isReady = !errors.length && rows.length > 0
    // Offered only on the first reading, and only if some error comes with a suggested value for
    // its cell.
    const correctButton =
      !usesHints && errors.some(({ cell }) => cell) && ghost(t('import.readSo'), 'import-corrected', { icon: 'check' })

    async function importRows(): Promise<void> {
      // Checks again what disables the button, so that nothing is sent if the form is submitted in
      // some other way.
      if (!isReady) throw new Error(t('import.fixErrors'))
      // Categories go first and are awaited, because the items refer to them by id. If this fails,
      // no items are sent.
      if (categories.length) {
        const created = { entity: 'categories', rows: categories }
        await client.command('entity.import', created, { entity: 'categories' })
      }
      // Sends the rows instead of the items, which also include those that stay the same.
      await client.command('entity.import', { entity: 'items', rows }, { entity: 'items' })
      finishSheet(client, t('import.done', { count: rows.length }))
    }

    const body = html`${summaryNotice(result)}${namesakesNotice(result)}${freeItemsNotice(result)}${outOfStockNotice(result)}${keptStockNotice(result)}${takenCodesNotice(result)}${errorList(result, usesHints)}${correctButton}${preview(result)}<small class="field-help">${t('import.columnsHelp')}</small>`
    client.showModal(t('import.title'), body, importRows, {
      wide: true,
      submit: t('import.submit'),
      name: 'import-items',
    })
    // The button belongs to the dialog, so it can be looked up only after showModal.
    const submit = document.querySelector<HTMLButtonElement>('#modal-form [type="submit"]')
    if (submit) submit.disabled = !isReady
  }

  async function importItems(): Promise<void> {
    const file = await pickFile(document, '.csv,.txt,text/csv')
    if (!file) return
    // The size is checked before the content is read into memory.
    if (file.size > MAX_BYTES) throw new Error(t('import.tooLarge'))
    importedText = decodeTable(new Uint8Array(await file.arrayBuffer()))
    try {
      reviewImport()
    } catch (error) {
      // An arrow in the columns means that at least one heading has a suggestion. Without one
      // there is nothing to confirm, and the error goes to the caller.
      const hasSuggestion = error instanceof Fault && String(error.values.columns ?? '').includes('→')
      if (!hasSuggestion) throw error
      offerHeadings(error)
    }
  }

  // Buttons refer to these actions by name, such as the correction button in reviewImport, so both
  // sides must be renamed together.
  return {
    actions: {
      'export-items': exportItems,
      'import-items': importItems,
      'import-corrected': () => reviewImport(true),
    },
  }
}
