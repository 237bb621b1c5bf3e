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

/** The catalogue out to a spreadsheet and back: every row is judged before anything is written. */

const MAX_BYTES = 10 * 1024 * 1024
const ERRORS_IN_SIGHT = 50
const ROWS_IN_SIGHT = 20
const NAMES_IN_SIGHT = 8
/** Columns as the item's own form calls them. */
const FIELDS: Record<string, TextKey | undefined> = {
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

/** A spreadsheet on Windows saves in its own alphabet unless it is told otherwise. */
async function textOf(file: File): Promise<string> {
  const bytes = await file.arrayBuffer()
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder('windows-1252').decode(bytes)
  }
}

type CsvClient = Pick<Client, 'state' | 'page' | 'uid' | 'now' | 'money' | 'command' | 'errorText' | OpensSheets>

export function createItemsCSV(client: CsvClient) {
  function exportItems(): void {
    const name = `tobrena-${t('export.file.catalog')}-${dayOf(client.now())}.csv`
    download(document, name, itemsCSV(client.state.items), 'text/csv;charset=utf-8')
    client.toast(t('export.done'))
  }

  function summary({ items, errors, count, categories }: ItemImport): Markup {
    const variants = items.reduce((sum, item) => sum + (item.variants?.length ?? 0), 0)
    const found = [
      t('import.valid', { count: items.length }),
      variants > 0 && t('import.variants', { count: variants }),
      categories.length > 0 && t('import.newCategories', { count: categories.length }),
    ]
    const text = `${t('import.read', { count })} ${found.filter(Boolean).join(', ')}. ${t('import.errors', { count: errors.length })} ${t('import.atomic')}`
    return notice(text, errors.length ? 'error' : 'ok')
  }

  /** Nobody should hear from a customer that all of it is sold out. */
  function uncounted({ items }: ItemImport): Markup | false {
    const { state, page } = client
    const isOut = (item: Item) => item.trackStock !== false && stockOf(item, page.activeStore) <= 0
    const count = state.settings.allowNegativeStock
      ? 0
      : items.filter((item) => !rowById(state.items, item.id) && isOut(item)).length
    return count > 0 && notice(t('import.uncounted', { count }))
  }

  function named(text: 'import.namesakes' | 'import.priceless', all: readonly string[]): Markup | false {
    const some = all.slice(0, NAMES_IN_SIGHT)
    const names = [...some, ...(all.length > some.length ? ['…'] : [])].join(', ')
    return some.length > 0 && notice(t(text, { count: all.length, names }), 'warn')
  }

  /** A price list that comes again would sell everything twice. */
  const doubled = ({ namesakes }: ItemImport) => named('import.namesakes', namesakes)

  /** An empty cell is a price of 0, and the till would give it away. */
  function priceless({ rows, items }: ItemImport): Markup | false {
    const changed = new Set(rows.map(({ id }) => id))
    const isFree = ({ id, price, variablePrice, variants }: Item) =>
      changed.has(id) && !price && !variablePrice && !variants?.length
    return named(
      'import.priceless',
      items.filter(isFree).map(({ name }) => name),
    )
  }

  /** Whoever typed a count into the file must not take it for done. */
  function keptStock({ stockKept }: ItemImport): Markup | false {
    return stockKept > 0 && notice(t('import.stockKept', { count: stockKept }))
  }

  /** Whose headings were read as columns knows them by the words of the form. */
  function errorList({ errors }: ItemImport, corrected: boolean): Content {
    if (!errors.length) return null
    const lines = errors.slice(0, ERRORS_IN_SIGHT).map(({ row, error, cell }) => {
      const field = corrected && error instanceof Fault && FIELDS[error.values.key ?? '']
      const told = field ? new Fault(error.key, { ...error.values, key: t(field) }) : error
      const message = [client.errorText(told), cell && t('import.writeAs', cell)].filter(Boolean).join(' ')
      return html`<li>${t('import.rowError', { row, message })}</li>`
    })
    const more = errors.length - lines.length
    return html`<ul class="import-errors">${lines}${more > 0 && html`<li>${t('import.moreErrors', { count: more })}</li>`}</ul>`
  }

  function columnsOf(categories: ItemImport['categories']): readonly ListColumn<Item>[] {
    const known = ({ id }: Item) => rowById(client.state.items, id)
    const categoryOf = ({ categoryId }: Item) =>
      findById(categories, categoryId) ?? findById(client.state.categories, categoryId)
    function priceCell(item: Item): Content {
      if (item.variablePrice) return t('import.freePrice')
      const before = known(item)
      const was = before && before.price !== item.price && html`<s>${client.money(before.price)}</s> `
      return html`${was}${client.money(item.price)}`
    }
    return [
      {
        label: t('common.item'),
        card: 'title',
        cell: ({ name, variants = [] }) =>
          html`<b>${name}</b>${variants.length > 0 && html`<small>${t('import.variants', { count: variants.length })}</small>`}`,
      },
      { label: t('common.category'), optional: true, cell: (item) => categoryOf(item)?.name ?? '—' },
      {
        label: 'SKU',
        named: true,
        cell: ({ sku, variants }) => sku || (variants?.length ? t('import.perVariant') : '—'),
      },
      { label: t('import.price'), card: 'amount', cell: priceCell },
      { label: t('import.action'), named: true, cell: (item) => t(known(item) ? 'import.update' : 'import.create') },
    ]
  }

  /** What the file changes comes first: the rest of it is as it was. */
  function preview({ rows, items, categories, stockKept }: ItemImport): Content {
    if (!items.length) return null
    const changed = new Set(rows.map(({ id }) => id))
    const shown = items.filter(({ id }) => changed.has(id))
    if (!shown.length) return stockKept ? null : html`<p>${t('import.unchanged')}</p>`
    return [
      table(columnsOf(categories), shown.slice(0, ROWS_IN_SIGHT)),
      shown.length > ROWS_IN_SIGHT && html`<p class="muted">${t('import.previewLimit')}</p>`,
    ]
  }

  /** What the till read in place of what can't be read, for the owner to look over. */
  const offer = (fault: Fault) => {
    const submit = () => review(true)
    const read = String(fault.values.columns)
    const columns = read
      .replace(/→ (\w+)/g, (_, name) => `→ ${FIELDS[name] ? t(FIELDS[name]) : name}`)
      .replace(/”(?=,|$)/g, `” → ${t('import.leftOut')}`)
    const [, stock] = /“([^”]*)” → stock\b/.exec(read) ?? []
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

  let text = ''

  function review(corrected = false): void {
    const { state, page, uid } = client
    const result = itemImport(text, state, { uid, at: client.now(), corrected, storeId: page.activeStore })
    const { rows, errors, categories } = result
    const ready = !errors.length && rows.length > 0
    const correct =
      !corrected && errors.some(({ cell }) => cell) && ghost(t('import.readSo'), 'import-corrected', { icon: 'check' })

    async function apply(): Promise<void> {
      if (!ready) throw new Error(t('import.fixErrors'))
      if (categories.length) {
        const created = { entity: 'categories', rows: categories }
        await client.command('entity.import', created, { entity: 'categories' })
      }
      await client.command('entity.import', { entity: 'items', rows }, { entity: 'items' })
      finishSheet(client, t('import.done', { count: rows.length }))
    }

    const body = html`${summary(result)}${doubled(result)}${priceless(result)}${uncounted(result)}${keptStock(result)}${errorList(result, corrected)}${correct}${preview(result)}<small class="field-help">${t('import.columnsHelp')}</small>`
    client.showModal(t('import.title'), body, apply, { wide: true, submit: t('import.submit'), name: 'import-items' })
    const submit = document.querySelector<HTMLButtonElement>('#modal-form [type="submit"]')
    if (submit) submit.disabled = !ready
  }

  async function importItems(): Promise<void> {
    const file = await pickFile(document, '.csv,text/csv')
    if (!file) return
    if (file.size > MAX_BYTES) throw new Error(t('import.tooLarge'))
    text = await textOf(file)
    try {
      review()
    } catch (error) {
      const named = error instanceof Fault && String(error.values.columns ?? '').includes('→')
      if (!named) throw error
      offer(error)
    }
  }

  return {
    actions: {
      'export-items': exportItems,
      'import-items': importItems,
      'import-corrected': () => review(true),
    },
  }
}
