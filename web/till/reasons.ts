/*
 * Asks for a reason with a row of radio chips and a free text field, reads the answer from the
 * form, and lets the list of reasons be edited. `askReason` shows what `reasonChoices` draws, and
 * on confirming, `readReason` turns the form values into the reason that is passed on. The `input`
 * and `change` listeners keep chips and text field in step. They pair the two by the name in
 * `data-reason-list` and `data-reason-other`, so both must be in the same form.
 */
import { findById } from '../../shared/core/validate.ts'
import type { ReasonSpec } from '../../shared/sale/rows.ts'
import { REASON_TYPES, type Reason, type ReasonType } from '../../shared/schemas/reasons.ts'
import { MAX_REASON_NOTE, MAX_REASON_TEXT, reasonsOf, stateReasons } from '../../shared/state/reasons.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { searchFor } from '../client/on-screen.ts'
import type { FieldListener } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { deleteButton, saveEntity } from '../shell/entities.ts'
import { FieldError, requiredText } from '../shell/form-check.ts'
import { field } from '../ui/fields.ts'
import { type FormValues, formValues } from '../ui/forms.ts'
import { attributes, type Content, html, type Markup } from '../ui/html.ts'
import { listGroup, listRow, textButton } from '../ui/kit.ts'
import { reasonLabel, reasonName } from '../ui/reason-name.ts'
import { chip } from './choices.ts'

/** Reasons for removed, free and voided items: asked at the till, and managed by the owner. */

const OTHER = 'other'

/** Commands always include the text that the operator saw. */
type ChosenReason = ReasonSpec & { reason: string }

interface ReasonChoicesOptions {
  /**
   * Form name of the text field, by default the name of the choice plus `Other`. `readReason` must
   * be given the same one, or it misses the typed text.
   */
  textName?: string
  /** Always shows the text field. */
  open?: boolean
}

interface AskReasonOptions {
  title: string
  notice?: Content
  /** Adds a field for a note. */
  note?: boolean
  submit?: string
  /** The refunded amount, shown on the button. */
  amount?: string
  /** Opens above the current sheet, and returns to it. */
  over?: true
}

/** Shared by all reason lists. */
const input: readonly FieldListener[] = [
  {
    in: 'anywhere',
    on: '[data-reason-other] input',
    // Typing a reason selects the “other” chip, so that the text isn't lost to a chip picked
    // before. Blank text leaves the choice as it is. Setting `checked` in code fires no change
    // event, so the listener below doesn't run.
    run(field) {
      if (!field.value.trim()) return
      const name = field.closest<HTMLElement>('[data-reason-other]')?.dataset.reasonOther
      const list = field.form?.querySelector(`[data-reason-list="${name}"]`)
      const box = list?.querySelector<HTMLInputElement>(`input[value="${OTHER}"]`)
      if (box) box.checked = true
    },
  },
]
const change: readonly FieldListener[] = [
  {
    in: 'anywhere',
    on: '[data-reason-list] input',
    run(choice) {
      const name = choice.closest<HTMLElement>('[data-reason-list]')?.dataset.reasonList
      const box = choice.form?.querySelector<HTMLElement>(`[data-reason-other="${name}"]`)
      // A text field drawn with `open` stays visible whichever chip is picked.
      if (!box || box.dataset.open !== undefined) return
      // Hiding the field doesn't clear it. That does no harm, since `readReason` ignores the text
      // once a listed reason is picked.
      box.hidden = choice.value !== OTHER
      if (!box.hidden) box.querySelector('input')?.focus()
    },
  },
]

type ReasonsClient = Pick<
  Client,
  'state' | 'page' | 'command' | 'roleId' | 'navigate' | 'canView' | 'uid' | OpensSheets
>

export function createReasons(client: ReasonsClient) {
  function reasonChoices(
    type: ReasonType,
    name: string,
    current: ReasonSpec = {},
    { textName = `${name}Other`, open = false }: ReasonChoicesOptions = {},
  ): Markup {
    const rows = reasonsOf(client.state, type)
    // A reason with text whose row isn't among the choices is shown as “other”. For example, `{
    // reasonId: 'x', reason: 'Spilled' }` without a row `x` selects that chip and fills in
    // “Spilled”, so that the text survives another save.
    const isOther = Boolean(current.reason) && !findById(rows, current.reasonId)
    const choice = (value: string, label: string, checked: boolean) =>
      chip({ type: 'radio', name, value, checked, label })
    const text = field(textName, t('reasons.otherLabel'), isOther ? current.reason : '', 'text', {
      attrs: { maxlength: MAX_REASON_TEXT, autocomplete: 'off' },
    })
    return html`<div class="choice-row" role="radiogroup" aria-label="${t('reasons.pick')}" data-reason-list="${name}">${rows.map(
      (row) => choice(row.id, reasonName(row), row.id === current.reasonId),
    )}${choice(OTHER, t('reasons.other'), isOther)}</div>
    <div class="reason-other" ${attributes({ 'data-reason-other': name, 'data-open': open, hidden: !open && !isOther })}>${text}</div>`
  }

  // A listed reason wins over typed text and is returned with its id and label. Text counts if
  // “other” or no chip is picked, and then there is no id. `name` and `textName` must be those
  // given to `reasonChoices`.
  function readReason(values: FormValues, name: string, textName = `${name}Other`): ChosenReason {
    const id = String(values[name] || '')
    const text = String(values[textName] || '').trim()
    if (id && id !== OTHER) return { reasonId: id, reason: reasonLabel(client.state, id, id) }
    if (text) return { reason: text }
    // The error belongs to the text field if “other” was picked without a text, and to the chips
    // if nothing was picked.
    throw new FieldError(id ? textName : name, t(id ? 'reasons.otherRequired' : 'reasons.pickFirst'))
  }

  /** Opens a sheet that asks for a reason, and calls `run` with it. The caller closes the sheet. */
  function askReason(
    type: ReasonType,
    { title, notice, note, submit = t('reasons.confirm'), amount, over }: AskReasonOptions,
    run: (reason: ChosenReason, values?: FormValues) => unknown,
  ): void {
    const noteField =
      note && field('reasonNote', t('reasons.note'), '', 'text', { full: true, attrs: { maxlength: MAX_REASON_NOTE } })
    const confirm = async (form: HTMLFormElement) => {
      const values = formValues(form)
      const typedNote = String(values.reasonNote || '').trim()
      // `readReason` throws before `run` is called, so an incomplete answer never reaches the
      // caller. The note is left out if it is blank, instead of being passed as an empty string.
      // The raw values go along for callers that put more fields into `notice`.
      await run({ ...readReason(values, 'reasonId'), ...(typedNote && { note: typedNote }) }, values)
    }
    client.showModal(title, html`${notice}${reasonChoices(type, 'reasonId')}${noteField}`, confirm, {
      kind: over ? 'dialog' : 'sheet',
      cta: true,
      danger: type === 'void',
      submit,
      ...(amount && { amount }),
      name: 'reason-sheet',
    })
  }

  // ---------- the owner's list ----------

  function reasonRow(row: Reason): Markup {
    // A row without `active` counts as active: only an explicit false mutes it.
    const hidden = row.active === false
    return listRow({
      title: reasonName(row),
      subtitle: hidden && t('reasons.hidden'),
      action: 'edit-reason',
      id: row.id,
      ...(hidden && { className: 'is-muted' }),
    })
  }

  function reasonsPanel(): Markup {
    const all = stateReasons(client.state)
    const groups = REASON_TYPES.map((type) => {
      // The button carries the type as its id, which the `new-reason` action reads back to know
      // the group.
      const add = textButton(t('common.add'), 'new-reason', { id: type, icon: 'plus' })
      const rows = all.filter((row) => row.type === type).map(reasonRow)
      return html`<section class="reason-group"><header><h3>${t(`reasons.type.${type}`)}</h3>${add}</header>${listGroup(rows)}</section>`
    })
    return html`<div class="stack loose"><p class="muted">${t('reasons.help')}</p>${groups}</div>`
  }

  // Edits the row with this id, or adds a reason if there is none. An existing row keeps its type,
  // so `newType` matters only for a new one.
  function editReason(id: string | null, newType: ReasonType = 'void'): void {
    const row = findById(stateReasons(client.state), id)
    const type = row?.type ?? newType
    // Rows with a `key` are the default reasons. They get no delete button, but can still be made
    // inactive.
    const remove = row && !row.key && deleteButton('reasons', row.id)
    const body = html`${field('name', t('common.name'), row && reasonName(row), 'text', {
      full: true,
      required: true,
      attrs: { maxlength: 80, autocomplete: 'off' },
    })}${field('active', t('common.active'), row?.active !== false, 'checkbox')}${remove}`

    async function save(form: HTMLFormElement): Promise<void> {
      const text = requiredText(form, 'name', 'reasons.nameRequired')
      const { active } = formValues(form)
      // Stores only a changed name, so that default reasons stay translated.
      const customName = row?.key && !row.name && text === reasonName(row) ? '' : text
      // A new id starts with the type, such as `void-` followed by the generated part. An existing
      // id must stay, since `readReason` returns it as the reason's reference.
      const id = row?.id ?? `${type}-${client.uid()}`
      await saveEntity(client, 'reasons', row, { id, type, name: customName, active: active === true })
      finishSheet(client, t('reasons.saved'))
    }
    client.showModal(`${t(row ? 'common.edit' : 'common.add')} · ${t(`reasons.type.${type}`)}`, body, save, {
      kind: 'sheet',
    })
  }

  // Members who can't view the settings get the list in a window over the current page, the others
  // go to the settings page.
  function manageReasons(): void {
    if (!client.canView('settings')) {
      client.showModal(t('reasons.title'), reasonsPanel(), null, { wide: true, footer: false })
      return
    }
    // Clears the search first, so that a text left from another page isn't carried over to the
    // settings.
    searchFor(client.page, '')
    client.navigate('settings', 'reasons')
  }

  // An id that matches no known type gives undefined, and `editReason` then falls back to `void`.
  const actions: ActionTable = {
    'new-reason': ({ dataset }) =>
      editReason(
        null,
        REASON_TYPES.find((type) => type === dataset.id),
      ),
    'edit-reason': ({ dataset }) => editReason(dataset.id ?? null),
    'manage-reasons': manageReasons,
  }

  return { reasonChoices, readReason, askReason, reasonsPanel, editReason, actions, input, change }
}

export type Reasons = ReturnType<typeof createReasons>

export type AskReason = Reasons['askReason']
