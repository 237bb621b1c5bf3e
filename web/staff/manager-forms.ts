/*
 * Each dialog is built from the client's state when it opens. Its save function then reads the
 * form, refuses bad input by throwing a translated error, and otherwise sends a single command.
 * The sheet is finished only once that command has resolved, so a failed command skips that step.
 * The delivery dialog also borrows the line editor of the shared sheet, which is why it waits for
 * that sheet to be put away first. What the caller gets is a map from action names to openers, and
 * each opener checks that the person manages a shop before it does anything else.
 */
import { findById } from '../../shared/core/validate.ts'
import { editedMembers } from '../../shared/schemas/changes.ts'
import { STAFF_FLAGS } from '../../shared/staff/config.ts'
import { isShopManager, storeTeam } from '../../shared/staff/open-work.ts'
import { awaitsGoods } from '../../shared/stock/purchase-orders.ts'
import type { Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { type TextKey, t } from '../i18n.ts'
import { field, fieldGroup } from '../ui/fields.ts'
import { formChoice, formText, formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import type { LineSheet } from './line-sheet.ts'
import { keyOf } from './sheet-lines.ts'
import { typeName } from './type-words.ts'
import { policyOf } from './words.ts'

/** Forms in which a manager opens a count session, announces a delivery, or changes the rules for the staff. */

const COUNT_MODES = ['partial', 'full'] as const
/**
 * Fills the policy selects and is also the list that formChoice gets on saving, so a new policy
 * needs an entry here and a text under staff.policy.
 */
const POLICIES = ['required', 'optional', 'hidden'] as const
/** Deliveries are expected at noon of their day, in the shops' time zone. */
const NOON_SUFFIX = 'T12:00:00+08:00'

type FormsClient = Pick<Client, 'state' | 'page' | 'command' | OpensSheets>

interface ManagerFormsDeps {
  /**
   * Called at each click, not once at creation, so the check applies to whoever it returns at that
   * moment.
   */
  actorId(): string
  sheet: Pick<LineSheet, 'lines' | 'saveAndForget'>
}

/**
 * Throws instead of returning, so nothing after a call to it runs. In a save function that means
 * the command isn't sent.
 */
const refuse = (key: TextKey): never => {
  throw new Error(t(key))
}

export function createManagerForms(client: FormsClient, { actorId, sheet }: ManagerFormsDeps) {
  const finish = (key: TextKey) => {
    finishSheet(client, t(key))
  }
  // Leaves out fields without text, so the command lacks the member instead of carrying an empty
  // string. With an empty assigneeId and the note "Freezer first", the result is { note: 'Freezer
  // first' }.
  const filledFields = (form: HTMLFormElement, ...names: string[]) =>
    Object.fromEntries(names.flatMap((name) => (formText(form, name) ? [[name, formText(form, name)]] : [])))

  function showSessionForm(): void {
    const { categories } = client.state
    const team = storeTeam(client.state, client.page.activeStore)
    // The first option has an empty id and stands for no choice. On saving, such a field is
    // dropped or, for the category, becomes an empty scope.
    const choiceField = (
      name: string,
      label: TextKey,
      emptyText: TextKey,
      options: ReadonlyArray<{ id: string; name: string }>,
    ) => field(name, t(label), '', 'select', { options: [{ id: '', name: t(emptyText) }, ...options] })
    const modes = COUNT_MODES.map((id) => ({ id, name: t(`stockcard.countMode.${id}`) }))
    const body = html`${[
      field('title', t('staff.sessionName'), '', 'text', { required: true, full: true, attrs: { maxlength: 200 } }),
      field('mode', t('stockcard.countMode'), 'partial', 'select', { options: modes }),
      choiceField('categoryId', 'staff.categoryToCount', 'staff.wholeCatalog', categories),
      choiceField('assigneeId', 'staff.assignTo', 'staff.wholeTeam', team),
      choiceField('excludeStaffId', 'staff.excludeFirst', 'staff.noExclusion', team),
      field('recount', t('staff.recountIndependent'), false, 'checkbox', { full: true }),
      field('note', t('staff.instructions'), '', 'textarea', { full: true }),
    ]}`
    async function save(form: HTMLFormElement): Promise<void> {
      const { recount } = formValues(form)
      const categoryId = formText(form, 'categoryId')
      // Someone can be excluded only from a recount. Without the checkbox the form is refused
      // before anything is sent.
      if (formText(form, 'excludeStaffId') && !recount) refuse('staff.err.excludeOnlyRecount')
      // The mode falls back to 'partial', which is also the preselected option. No category gives
      // the scope {}, shown in the form as the whole catalog, while the category "dairy" gives {
      // categoryIds: ['dairy'] }.
      await client.command('staff.count.session', {
        storeId: client.page.activeStore,
        title: formText(form, 'title'),
        mode: formChoice(form, 'mode', COUNT_MODES) ?? 'partial',
        recount: recount === true,
        scope: categoryId ? { categoryIds: [categoryId] } : {},
        ...filledFields(form, 'assigneeId', 'excludeStaffId', 'note'),
      })
      finish('staff.toast.sessionCreated')
    }
    client.showModal(t('staff.newSessionTitle'), body, save)
  }

  /** Orders of this shop that await goods, and aren't announced to the staff yet. */
  function unannouncedOrders(): Array<{ id: string; name: string }> {
    const { documents, suppliers, staffExpectedDeliveries } = client.state
    // Only a delivery that still has the status 'expected' blocks its order. Once that status
    // changes, an order that still awaits goods can be announced again.
    const isAnnounced = (id: string) =>
      staffExpectedDeliveries.some(({ purchaseId, status }) => purchaseId === id && status === 'expected')
    return documents.flatMap((order) => {
      if (order.type !== 'purchase_order' || !awaitsGoods(order)) return []
      if (order.storeId !== client.page.activeStore || isAnnounced(order.id)) return []
      // A supplier "Bali Beans" and a reference "PO-7" give "Bali Beans · PO-7". If one is missing
      // the other stands alone, and if both are, the order's id is shown.
      const supplier = findById(suppliers, order.supplierId)?.name
      return { id: order.id, name: [supplier, order.reference].filter(Boolean).join(' · ') || order.id }
    })
  }

  /** Hides the lines and the supplier if an order is chosen, since it has its own. */
  function toggleOrderFields({ form, value }: HTMLInputElement): void {
    for (const element of form?.querySelectorAll<HTMLElement>('.count-lines, .field:has([name="supplierName"])') ??
      []) {
      // Hidden inputs keep their text, and picking the empty option shows them again. Saving
      // ignores them while an order is chosen, because it returns before it reads them.
      element.hidden = value !== ''
    }
  }

  async function showDeliveryForm(): Promise<void> {
    // Has to finish before the form is built, since the form draws its lines with the line editor
    // of this same sheet.
    await sheet.saveAndForget()
    const { lines } = sheet
    // Read after the wait, so the choice reflects the state at the time the form appears.
    const orders = unannouncedOrders()
    const options = [{ id: '', name: t('staff.notSpecified') }, ...orders]
    const body = html`<div class="count-sheet">
      <div class="count-about stack">${[
        orders.length > 0 && field('purchaseId', t('rp.poTitle'), '', 'select', { options }),
        field('supplierName', t('staff.supplierName')),
        field('reference', t('staff.reference')),
        field('dueAt', t('staff.expectedDate'), '', 'date'),
        field('note', t('staff.instructions'), '', 'textarea'),
      ]}</div>
      ${lines.lineList({ kind: 'expect', lines: [] })}</div>`
    async function save(form: HTMLFormElement): Promise<void> {
      const day = formText(form, 'dueAt')
      // Shared by both kinds of announcement. Without a day, dueAt is left out, since spreading an
      // empty string adds nothing. Noon at +08:00 is 04:00 in UTC, so the timestamp sent keeps the
      // chosen calendar day.
      const details = {
        storeId: client.page.activeStore,
        ...filledFields(form, 'reference', 'note'),
        ...(day && { dueAt: new Date(day + NOON_SUFFIX).toISOString() }),
      }
      const purchaseId = formText(form, 'purchaseId')
      // An order brings its own goods and supplier, so only its id goes along with the shared
      // details.
      if (purchaseId) {
        await client.command('staff.delivery.expect', { ...details, purchaseId })
        finish('staff.toast.deliveryAnnounced')
        return
      }
      const typed = lines.readLines(form)
      // A quantity is optional, so an empty one passes. The comparison is negated to catch text
      // that isn't a number: "abc" becomes NaN, for which >= 0 is false, and is refused just like
      // -1, while 0 is accepted.
      const isInvalid = ({ actual }: (typeof typed)[number]) => actual !== '' && !(Number(actual) >= 0)
      if (typed.some(isInvalid)) refuse('staff.err.orderedNonNegative')
      if (!typed.length) refuse('staff.err.expectedAtLeastOne')
      // Equal keys collapse in the set: three lines of which two have the same key leave a size of
      // 2, and 2 < 3 refuses the form.
      if (new Set(typed.map(keyOf)).size < typed.length) refuse('staff.err.duplicateItem')
      await client.command('staff.delivery.expect', {
        ...details,
        ...filledFields(form, 'supplierName'),
        lines: typed.map(({ itemId, variantId, actual }) => ({
          itemId,
          ...(variantId && { variantId }),
          ...(actual !== '' && { quantity: Number(actual) }),
        })),
      })
      finish('staff.toast.deliveryAnnounced')
    }
    // The modal hosts lines of the sheet's editor, so it must also pass on that editor's input and
    // enter handlers.
    client.showModal(t('staff.announceDelivery'), body, save, {
      name: 'staff-expect',
      wide: true,
      input: lines.input,
      enter: lines.enter,
      change: [{ on: '[name="purchaseId"]', run: toggleOrderFields }],
    })
  }

  function showRulesForm(): void {
    const { staffConfig } = client.state
    // A flag that was never set shows as ticked, since only an explicit false counts as off.
    const switches = STAFF_FLAGS.map((flag) =>
      field(flag, t(`staff.cfg.${flag}` as TextKey), staffConfig[flag] !== false, 'checkbox'),
    )
    const options = POLICIES.map((id) => ({ id, name: t(`staff.policy.${id}`) }))
    // Field names end in the code of the movement type, such as "photo:" plus the code. Saving
    // rebuilds the same names, so both places must change together.
    const types = staffConfig.stockOpsTypes.map((type): Markup => {
      const { code } = type
      const policyField = (key: 'photo' | 'reason' | 'note', label: TextKey) =>
        field(`${key}:${code}`, t(label), policyOf(type[key]), 'select', { options })
      const reasons = (staffConfig.stockOpsReasons?.[code] ?? []).join('\n')
      return fieldGroup(typeName(type), [
        ...[
          policyField('photo', 'staff.photo'),
          policyField('reason', 'common.reason'),
          policyField('note', 'common.note'),
        ],
        field(`reasons:${code}`, t('staff.suggestedReasons'), reasons, 'textarea', { full: true }),
      ])
    })
    const body = html`${fieldGroup('', switches)}${fieldGroup(t('staff.proofPerMovement'), types)}`
    async function save(form: HTMLFormElement): Promise<void> {
      const values = formValues(form)
      const { stockOpsTypes } = client.state.staffConfig
      const readText = (name: string) => String(values[name] ?? '')
      const readPolicy = (name: string) => formChoice(form, name, POLICIES) ?? 'optional'
      // Reverses the join by which the box was filled, one reason per line. " Broken ", an empty
      // line and "Expired" give ['Broken', 'Expired'], and an empty box gives an empty list.
      const readReasons = (code: string) =>
        readText(`reasons:${code}`)
          .split('\n')
          .map((line) => line.trim())
          .filter(Boolean)
      // The values are compared against the config taken when the form opened. Flags are sent as
      // strict booleans, and a type without a label gets its code as one.
      await client.command('staff.config.update', {
        settings: editedMembers(staffConfig, {
          ...Object.fromEntries(STAFF_FLAGS.map((flag) => [flag, values[flag] === true])),
          stockOpsTypes: stockOpsTypes.map(({ code, label }) => ({
            code,
            label: label || code,
            photo: readPolicy(`photo:${code}`),
            reason: readPolicy(`reason:${code}`),
            note: readPolicy(`note:${code}`),
          })),
          stockOpsReasons: Object.fromEntries(stockOpsTypes.map(({ code }) => [code, readReasons(code)])),
        }),
      })
      finish('staff.toast.rulesUpdated')
    }
    client.showModal(t('staff.teamRules'), body, save, { wide: true })
  }

  const managersOnly = (open: () => unknown) => () =>
    isShopManager(client.state, actorId()) ? open() : refuse('staff.managerOnly')
  // The keys are the action names that the buttons of the staff pages carry, so renaming one here
  // leaves its button without a handler.
  return {
    actions: {
      'new-session': managersOnly(showSessionForm),
      'expect-delivery': managersOnly(showDeliveryForm),
      config: managersOnly(showRulesForm),
    },
  }
}
