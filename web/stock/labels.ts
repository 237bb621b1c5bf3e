/*
 * Runs the label sheet from opening to print, and the sheet that assigns missing barcodes.
 * Selected items or the lines of a received document become entries, `openSheet` turns these into
 * `lines`, and `submit` reads the typed quantities back by index and passes one label per copy to
 * `printLabels`. `lines` and `lastEntries` are shared by the functions inside `createLabelsUI`;
 * the quantity fields belong to `lines` by position, so its order must not change while the sheet
 * is open. After codes are assigned, `lastEntries` lets the sheet open again with what was typed.
 */
import { nameOfStore } from '../../shared/state/store-name.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { createNotes } from '../device/notes.ts'
import '../ui/styles/restock.css'
import '../ui/styles/labels.css'
import { INTERNAL_PREFIX, missingBarcodeTargets, planBarcodes } from '../../shared/catalogue/barcodes.ts'
import { isEan13 } from '../../shared/catalogue/ean13.ts'
import { sum } from '../../shared/core/money.ts'
import { findById, type PlainObject } from '../../shared/core/validate.ts'
import { rowsOf } from '../../shared/schemas/fields.ts'
import { catalogEntries, type Label, type LabelEntry, labelData, receivedEntries } from '../../shared/stock/labels.ts'
import type { ActionTable, Client, SheetListener } from '../client/client.ts'
import type { Screen } from '../client/screen.ts'
import { receiptWords } from '../documents/receipt-words.ts'
import { t } from '../i18n.ts'
import { field, switchRow } from '../ui/fields.ts'
import { formValues } from '../ui/forms.ts'
import { type Content, fill, html, type Markup, raw } from '../ui/html.ts'
import { listGroup, listRow, textButton } from '../ui/kit.ts'
import { notice, tag } from '../ui/states.ts'
import { isLabelPreset, LABEL_CSS, LABEL_PRESETS, type LabelPresetId, labelName, previewHTML } from './label-layout.ts'
import { createLabelPrinting, type LabelPrintingDeps, type LabelSettings } from './label-printing.ts'
import { createLabelSelection } from './label-selection.ts'
import { quantityBox, restockLine } from './replenish-lines.ts'
import { lineName } from './stock-words.ts'

/** Barcode and price labels for selected items or received goods, and new codes for items without one. */

const PREFERENCES_KEY = 'tobrena-label-prefs'
/**
 * For all lines of one print together. On `thermal58`, with 50 labels in a job, this makes 20
 * jobs.
 */
const MAX_LABELS = 1000
/**
 * Limits the starting value, the field and the check in `submit`.
 */
const MAX_PER_LINE = 999
const MAX_PREVIEWS = 3
/**
 * Limits the rows that are shown, not the codes that are assigned: with 250 items, 200 are listed,
 * 50 are mentioned as a number, and all 250 are saved.
 */
const MAX_PLAN_ROWS = 200

interface LabelsDeps extends LabelPrintingDeps {
  preferences: Pick<Storage, 'getItem' | 'setItem'> | undefined
}

/**
 * `entry` is kept beside the finished label because `labelData` needs it again when the sheet is
 * reopened.
 */
interface LabelLine {
  entry: LabelEntry
  label: Label
}

interface ReceivedDocument {
  id: string
  lines?: Parameters<typeof receivedEntries>[0]
}

export function createLabelsUI(client: Client, deps: LabelsDeps) {
  const { page, bridge, preferences } = deps
  const printLabels = createLabelPrinting(client, deps)
  const { list, selection, startSelection, cancelSelection, change } = createLabelSelection(client, page)
  // Replaced whole by `openSheet`. The position of a line is also the number in its field's id,
  // `labels-0` for the first.
  let lines: readonly LabelLine[] = []
  // What to reopen with. It can be longer than `lines`, as entries without a label are left out
  // there.
  let lastEntries: readonly LabelEntry[] = []

  // ---------- settings of the last print on this device ----------

  const notes = createNotes(preferences)
  // The stored values may have any type, so their readers test them before use.
  const savedSettings = (): PlainObject => notes.readRecord(PREFERENCES_KEY)
  const saveSettings = (settings: LabelSettings) => notes.write(PREFERENCES_KEY, JSON.stringify(settings))

  // The app gets no sheet presets, since `printLabels` would refuse them.
  const availablePresets = () =>
    (Object.keys(LABEL_PRESETS) as LabelPresetId[]).filter(
      (id) => !bridge.native() || LABEL_PRESETS[id].kind === 'thermal',
    )

  // A saved preset counts only if it is offered here: `a4` saved in a browser is passed over in
  // the app. There the paper width decides, and any width other than 58 gives `thermal80`.
  function currentPreset(): LabelPresetId {
    const { preset } = savedSettings()
    if (isLabelPreset(preset) && availablePresets().includes(preset)) return preset
    if (!bridge.native()) return 'a4'
    return client.state.settings.paperWidth === 58 ? 'thermal58' : 'thermal80'
  }

  /** Only the app controls how the roll is fed. In a browser, the print dialog does. */
  const hasPreCutSwitch = (preset: LabelPresetId) => bridge.native() && LABEL_PRESETS[preset].kind === 'thermal'

  // ---------- the sheet ----------

  const boxId = (index: number) => `labels-${index}`

  // The field starts at 999 at most, so an entry of 1,500 pieces shows 999. A code that isn't an
  // EAN-13 is marked, as the label carries it as text without bars.
  function lineRow({ entry, label }: LabelLine, index: number): Markup {
    const name = labelName(label)
    const code = label.barcode
    return restockLine({
      title: name,
      help: code
        ? html`<code>${code}</code>${!isEan13(code) && ` · ${t('labels.textCode')}`}`
        : tag(t('labels.noBarcode'), 'orange'),
      boxes: quantityBox({
        id: boxId(index),
        label: t('labels.quantity'),
        ariaLabel: t('labels.quantityFor', { name }),
        value: Math.min(MAX_PER_LINE, entry.quantity),
        max: MAX_PER_LINE,
        step: 1,
      }),
    })
  }

  // Counts lines but collects items: two variants of one item without codes count as 2 and give
  // one id. Without the right to write stock, the notice appears without its button.
  function missingCodesNotice(): Content {
    const uncoded = lines.filter(({ label }) => !label.barcode)
    if (!uncoded.length) return ''
    const ids = [...new Set(uncoded.map(({ label }) => label.itemId))]
    // The `labels-generate` action reads this list. Its presence is also how the action knows that
    // it was started from the sheet.
    const attrs = { 'data-items': JSON.stringify(ids) }
    const actions =
      client.can('stock.write') && textButton(t('labels.generateFor'), 'labels-generate', { small: true, attrs })
    return notice(t('labels.missing', { count: uncoded.length }), 'warn', { actions })
  }

  // The preset is tested again because a form can hold any text. If the form has no value for
  // `labelStock`, the roll counts as pre-cut.
  function readSettings(form: HTMLFormElement): LabelSettings {
    const { preset, sku, store, labelStock = true } = formValues(form)
    return {
      preset: isLabelPreset(preset) ? preset : currentPreset(),
      sku: sku === true,
      store: store === true,
      labelStock: labelStock === true,
    }
  }

  /** An empty field counts as 0. */
  const typedQuantities = () =>
    lines.map((_, index) => Number(page.querySelector<HTMLInputElement>(`#${boxId(index)}`)?.value))

  // Shows the first three lines that have a quantity above 0, with the settings as they are in the
  // form, not as saved. It runs once when the sheet opens and again on input.
  function updatePreview(form: HTMLFormElement): void {
    const settings = readSettings(form)
    const copies = typedQuantities()
    const previewLines = lines.filter((_, index) => Number(copies[index]) > 0).slice(0, MAX_PREVIEWS)
    const preview = previewLines.length
      ? html`${previewLines.map(({ label }) => previewHTML(label, settings.preset, settings))}`
      : html`<p class="muted">${t('labels.empty')}</p>`
    // Tolerates half-typed numbers, which `submit` rejects: 2.5, -1 and 3 give 2 + 0 + 3 = 5. A
    // value that is no number fails the comparison and adds 0.
    const count = sum(copies, (quantity) => (quantity > 0 ? Math.floor(quantity) : 0))
    const findPart = (name: string) => form.querySelector<HTMLElement>(`[data-labels="${name}"]`)
    const [previews, total, roll] = ['preview', 'total', 'roll'].map(findPart)
    if (previews) fill(previews, preview)
    if (total) total.textContent = t('labels.total', { count })
    // Hiding the switch doesn't change its value; it is still read with the form.
    if (roll) roll.hidden = !hasPreCutSwitch(settings.preset)
  }

  /** The sheet opens again with these settings and numbers, once its goods have codes. */
  function keepTyped(form: HTMLFormElement | null): void {
    if (form) saveSettings(readSettings(form))
    // Reads the fields from the page, so this has to run while the label sheet is still open.
    const copies = typedQuantities()
    // The quantities are kept unchecked; `lineRow` caps them and `submit` tests them after
    // reopening.
    lastEntries = lines.map(({ entry }, index) => ({ ...entry, quantity: copies[index] ?? 0 }))
  }

  // Turns the quantities into a flat list of labels and prints it. Settings are saved first, so
  // they are remembered even if a quantity is refused. The sheet closes after printing has
  // succeeded; an error on the way leaves `closeModal` uncalled.
  async function submit(form: HTMLFormElement): Promise<void> {
    const settings = readSettings(form)
    saveSettings(settings)
    const copies = typedQuantities()
    const isValid = (quantity: number) => Number.isInteger(quantity) && quantity >= 0 && quantity <= MAX_PER_LINE
    // Has to come before the arrays are made: `Array` throws its own error for a negative or
    // fractional length. `Number.isInteger` also rejects NaN.
    if (!copies.every(isValid)) throw new Error(t('labels.quantityInvalid'))
    // Copies of a label stay together: quantities 2, 0 and 1 give A, A, C. The same label object
    // is repeated, not copied.
    const labels = lines.flatMap(({ label }, index) => Array<Label>(copies[index] ?? 0).fill(label))
    if (!labels.length) throw new Error(t('labels.empty'))
    if (labels.length > MAX_LABELS) throw new Error(t('labels.tooMany', { max: MAX_LABELS }))
    await printLabels(labels, settings)
    client.closeModal()
  }

  // Throws if there are no entries at all. Entries for which `labelData` finds no label are
  // dropped silently; if none remain, the sheet opens with the empty preview and `submit` refuses
  // to print.
  function openSheet(entries: readonly LabelEntry[]): void {
    if (!entries.length) throw new Error(t('labels.noLines'))
    const { state } = client
    const { money } = receiptWords(state.settings)
    // The business name goes on the label if there is one, otherwise the name of the active store.
    const storeName = state.settings.businessName || nameOfStore(state, client.page.activeStore)
    lastEntries = entries
    lines = entries.flatMap((entry) => {
      const label = labelData(state, entry, { money, storeName })
      return label ? [{ entry, label }] : []
    })
    // On first use the store and the pre-cut roll are switched on and the SKU is off. The
    // comparisons below keep these defaults for saved values that aren't booleans.
    const { sku = false, store = true, labelStock = true } = savedSettings()
    const options = availablePresets().map((id) => ({ id, name: t(`labels.preset.${id}`) }))
    const body = html`<style>${raw(LABEL_CSS)}</style>
      ${field('preset', t('labels.preset'), currentPreset(), 'select', { options, full: true })}
      <div>${switchRow({ name: 'sku', label: t('labels.showSku'), checked: sku === true })}${switchRow({
        name: 'store',
        label: t('labels.showStore'),
        checked: store !== false,
      })}<div data-labels="roll" hidden>${switchRow({ name: 'labelStock', label: t('labels.labelStock'), checked: labelStock !== false })}</div></div>
      ${missingCodesNotice()}
      <section class="label-preview"><h3>${t('labels.preview')}</h3><div data-labels="preview" tabindex="0" role="group" aria-label="${t('labels.preview')}"></div></section>
      <div class="list-group">${lines.map(lineRow)}</div>
      <p class="label-total" data-labels="total" role="status"></p>`
    client.showModal(t('labels.title'), body, submit, {
      name: 'labels',
      wide: true,
      submit: t('labels.print'),
      input: [updateListener],
      change: [updateListener],
    })
    // The preview, the total and the roll switch are empty or hidden in the markup, so they are
    // filled once here instead of waiting for the first input.
    const form = page.querySelector<HTMLFormElement>('#modal-form')
    if (form) updatePreview(form)
  }

  // ---------- new codes for items without one ----------

  /**
   * Offers new codes for these items, or if the list is empty, for all without one. With `reopen`, returns to the
   * labels afterwards.
   */
  function openBarcodeSheet(itemIds: readonly string[], { reopen = false }: { reopen?: boolean } = {}): void {
    const { state } = client
    // `null` asks for all items without a code, whereas an empty list would name none.
    const plan = planBarcodes(state, missingBarcodeTargets(state, { itemIds: itemIds.length ? itemIds : null }))
    if (!plan.length) {
      client.toast(t('labels.noneMissing'))
      return
    }
    const count = plan.length
    const rows = plan
      .slice(0, MAX_PLAN_ROWS)
      .map((row) => listRow({ title: lineName(state, row), trailing: html`<code>${row.barcode}</code>` }))
    const remainingText =
      count > MAX_PLAN_ROWS && html`<p class="muted">${t('labels.more', { count: count - MAX_PLAN_ROWS })}</p>`
    const body = html`<p>${t('labels.generateIntro', { count, prefix: INTERNAL_PREFIX })}</p>${listGroup(rows)}${remainingText}`

    // Saves the codes before anything else: if the command fails, the sheet is neither finished
    // nor reopened. It sends the plan worked out when this sheet opened, so the codes saved are
    // the ones the user saw.
    async function assign(): Promise<void> {
      await client.command('items.barcodes', { assignments: plan }, { entity: 'items' })
      finishSheet(client, t('labels.generated', { count }))
      // `openSheet` builds its labels from the client's state anew, which is how the new codes get
      // onto them. Without entries it would throw, hence the test.
      if (reopen && lastEntries.length) openSheet(lastEntries)
    }
    client.showModal(t('labels.generateTitle'), body, assign, {
      name: 'labels-generate',
      wide: true,
      submit: t('labels.generateSubmit', { count }),
    })
  }

  // ---------- actions ----------

  const selectedIds = () => [...selection].filter((id) => findById(client.state.items, id))

  /** If nothing is selected, starts the selection instead. */
  function printSelected(): void {
    // Items that are no longer in the state are left out, so a selection of nothing but deleted
    // items counts as empty.
    const ids = selectedIds()
    if (!ids.length) {
      startSelection()
      // Thrown after the selection mode is on, so the message tells users what to do next and no
      // sheet opens.
      throw new Error(t('labels.selectFirst'))
    }
    openSheet(catalogEntries(client.state, ids, client.page.activeStore))
  }

  // Makes one handler per collection. The button's `data-id` names the document; if it isn't found
  // or has no lines, the empty list makes `openSheet` throw its message.
  const openReceived =
    (collection: string) =>
    ({ dataset }: HTMLElement): void => {
      const document = findById(rowsOf<ReceivedDocument>({ ...client.state }, collection), dataset.id)
      openSheet(receivedEntries(document?.lines ?? []))
    }

  const actions: ActionTable = {
    'labels-print': printSelected,
    'labels-cancel': cancelSelection,
    'labels-generate': (button) => {
      const { items } = button.dataset
      // The toolbar's button has no `data-items`: it uses the selection, and with nothing selected
      // the sheet offers codes for all items that lack one.
      if (!items) return openBarcodeSheet(selectedIds())
      // Must come before the other sheet opens, or the typed quantities couldn't be read any more.
      keepTyped(button.closest('form'))
      openBarcodeSheet(JSON.parse(items), { reopen: true })
    },
    'labels-document': openReceived('documents'),
    'labels-staff-document': openReceived('staffDocuments'),
  }
  // Stands below `openSheet`, which uses it, but is set by the time an action can call that
  // function.
  const updateListener: SheetListener = { on: 'input, select', run: ({ form }) => void (form && updatePreview(form)) }
  return { labels: list, actions, change } satisfies Screen & { labels: object }
}
