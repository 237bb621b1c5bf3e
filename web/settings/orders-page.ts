/*
 * Edits the settings for orders and their list of cancellation policies, which live together in
 * one object, `settings.orders`. The general fields save at once, each under the key in its data
 * attribute, while a policy is edited in a sheet and saved on submit. Both ways read the current
 * object, change a part and send the whole back through `settings.update`. A policy is nested when
 * stored but flat in the form, so policyFields and readPolicy must agree on the field names.
 */
import { findById } from '../../shared/core/validate.ts'
import { type CancellationPolicy, type OrderSettings, OUTCOMES } from '../../shared/schemas/features.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import type { FieldListener, Screen } from '../client/screen.ts'
import { t } from '../i18n.ts'
import { FieldError, requiredText } from '../shell/form-check.ts'
import { field, fieldGroup, switchRow } from '../ui/fields.ts'
import { formChoice, formValues } from '../ui/forms.ts'
import { type Content, joinFacts, type Markup } from '../ui/html.ts'
import { uiIcon } from '../ui/icons.ts'
import { listGroup, listRow, textButton } from '../ui/kit.ts'
import { applyAtOnce } from './apply-at-once.ts'
import type { SettingsPage } from './settings-page.ts'

/** Settings for orders to pick up later, and the policies for their deposits. */

const DEFAULT_LAYAWAY_DAYS = 30
/**
 * Start value for a new policy, and what the summary shows for a policy that has no window stored.
 */
const DEFAULT_WINDOW_HOURS = 24
/**
 * Id of the built-in choice. It has no row in `policies`, so the page adds it to the select and
 * the list by itself.
 */
const BUILT_IN_POLICY = 'default'
/**
 * Limit for the percentages of a policy: the deposit and the two refund shares.
 */
const MAX_PERCENT = 100

/**
 * What the sheet shows for a policy to add: no deposit, and a full refund before the window, after
 * it and for a no-show.
 */
const NEW_POLICY: Omit<CancellationPolicy, 'id'> = {
  name: '',
  deposit: { type: 'none', value: 0, min: 0 },
  required: false,
  refundWindowHours: DEFAULT_WINDOW_HOURS,
  beforeWindow: 'refund',
  afterWindow: { outcome: 'refund', percent: 100 },
  noShow: { outcome: 'refund', percent: 100 },
}

type OrdersClient = Pick<Client, 'state' | 'command' | 'money' | 'uid' | OpensSheets>

export function createOrderSettings(client: OrdersClient) {
  // Read from the state on each call and not kept, so that a save builds on the latest settings. A
  // shop without the object counts as switched off.
  const orderSettings = (): OrderSettings => client.state.settings.orders ?? { enabled: false }
  const policies = () => orderSettings().policies ?? []
  const policyName = ({ name }: CancellationPolicy) => name || t('orders.policy.default')

  /** Sends the whole object, so that settings which this page doesn't edit stay. */
  async function saveOrders(patch: Partial<OrderSettings>): Promise<void> {
    // The merge is shallow: `policies` in a patch replaces the stored list, so a caller has to
    // pass all policies, not just the changed one.
    await client.command('settings.update', { orders: { ...orderSettings(), ...patch } })
  }

  function depositText({ deposit, required, refundWindowHours = DEFAULT_WINDOW_HOURS }: CancellationPolicy): string {
    // The type picks one of the three texts, because `value` is a percentage or an amount
    // depending on it: 50 reads as "50 %" for a percentage, but as money for a fixed deposit.
    const amounts = { percent: `${deposit.value} %`, fixed: client.money(deposit.value), none: t('orders.depositNone') }
    return joinFacts([
      amounts[deposit.type],
      required && t('orders.policy.requiredShort'),
      t('orders.policy.windowShort', { hours: refundWindowHours }),
    ])
  }

  // The data attribute holds the name of the property that applyOrders writes, so it must be a key
  // of OrderSettings. While orders are switched off the other fields are hidden, but their stored
  // values stay.
  function generalGroup({ enabled, layaway, layawayDays, reserveStock }: OrderSettings): Markup {
    const toggle = (key: 'enabled' | 'layaway' | 'reserveStock', checked: boolean | undefined) =>
      switchRow({
        label: t(`orders.settings.${key}`),
        help: t(`orders.settings.${key}Help`),
        checked,
        attrs: { 'data-orders-setting': key },
      })
    return fieldGroup(t('orders.settings.general'), [
      toggle('enabled', enabled),
      enabled && [
        toggle('reserveStock', reserveStock),
        toggle('layaway', layaway),
        field('layawayDays', t('orders.settings.layawayDays'), layawayDays ?? DEFAULT_LAYAWAY_DAYS, 'number', {
          min: 1,
          max: 365,
          step: 1,
          required: true,
          full: true,
          attrs: { 'data-orders-setting': 'layawayDays' },
        }),
      ],
    ])
  }

  // The built-in policy comes first and its row has no action, so it can't be opened or deleted.
  // The row for adding shares its action with the policies but has no id, which is how policySheet
  // tells them apart.
  function policyGroup({ defaultPolicyId = BUILT_IN_POLICY }: OrderSettings): Markup {
    const builtIn = t('orders.policy.default')
    const choices = policies().map((policy) => ({ id: policy.id, name: policyName(policy) }))
    return fieldGroup(
      t('orders.settings.policies'),
      [
        field('defaultPolicyId', t('orders.settings.defaultPolicy'), defaultPolicyId, 'select', {
          options: [{ id: BUILT_IN_POLICY, name: builtIn }, ...choices],
          full: true,
          attrs: { 'data-orders-setting': 'defaultPolicyId' },
        }),
        listGroup([
          listRow({ title: builtIn, subtitle: t('orders.policy.defaultHelp') }),
          policies().map((policy) =>
            listRow({
              title: policyName(policy),
              subtitle: depositText(policy),
              action: 'orders-policy',
              id: policy.id,
            }),
          ),
          listRow({
            leading: uiIcon('plus'),
            title: t('orders.policy.add'),
            action: 'orders-policy',
            chevron: false,
          }),
        ]),
      ],
      { help: t('orders.settings.policiesHelp') },
    )
  }

  const page: SettingsPage = {
    icon: 'orders',
    title: () => t('orders.settings.title'),
    summary: () =>
      joinFacts([
        t('orders.settings.general'),
        t(orderSettings().enabled ? 'orders.settings.on' : 'orders.settings.off'),
      ]),
    body: () => [generalGroup(orderSettings()), orderSettings().enabled && policyGroup(orderSettings())],
  }

  /** Saves a changed setting at once. */
  async function applyOrders(control: HTMLInputElement): Promise<void> {
    const key = control.dataset.ordersSetting ?? ''
    await applyAtOnce(client, control, ({ type, value, checked }) => {
      // A control gives its value as text. The days are stored as a number, so "45" becomes 45,
      // while the id of the default policy stays text. A checkbox is read from `checked` instead.
      const chosen = key === 'layawayDays' ? Number(value) : value
      return saveOrders({ [key]: type === 'checkbox' ? checked : chosen })
    })
  }

  // Spreads the nested rules over flat fields: `afterWindow` becomes `afterOutcome` and
  // `afterPercent`, and `noShow` is split in the same way. readPolicy puts them together again.
  function policyFields({ name, deposit, required, refundWindowHours, ...rules }: Omit<CancellationPolicy, 'id'>) {
    const outcomeOption = (id: (typeof OUTCOMES)[number]) => ({ id, name: t(`orders.outcome.${id}`) })
    // The deposit value isn't marked as money, since it may be a percentage. It also has no
    // maximum here, because the limit depends on the chosen type; readPolicy checks it.
    const wholeNumber = { min: 0, step: 1, money: false }
    const percent = { ...wholeNumber, max: MAX_PERCENT }
    const depositTypes = [
      { id: 'none', name: t('orders.depositNone') },
      { id: 'percent', name: t('orders.policy.percent') },
      { id: 'fixed', name: t('orders.policy.fixed') },
    ]
    return [
      field('name', t('common.name'), name, 'text', { required: true, full: true, attrs: { maxlength: 120 } }),
      fieldGroup(t('orders.group.deposit'), [
        field('depositType', t('orders.policy.depositType'), deposit.type, 'select', { options: depositTypes }),
        field('depositValue', t('orders.policy.depositValue'), deposit.value, 'number', wholeNumber),
        field('depositMin', t('orders.policy.depositMin'), deposit.min, 'number', { ...wholeNumber, money: true }),
        field('required', t('orders.policy.required'), required, 'checkbox'),
      ]),
      fieldGroup(t('orders.policy.cancellation'), [
        field('refundWindowHours', t('orders.policy.window'), refundWindowHours, 'number', {
          ...wholeNumber,
          max: 8760,
          full: true,
          help: t('orders.policy.windowHelp'),
        }),
        field('beforeWindow', t('orders.policy.before'), rules.beforeWindow, 'select', {
          options: [outcomeOption('refund'), outcomeOption('credit')],
          full: true,
        }),
        field('afterOutcome', t('orders.policy.after'), rules.afterWindow.outcome, 'select', {
          options: OUTCOMES.map(outcomeOption),
        }),
        field('afterPercent', t('orders.policy.afterPercent'), rules.afterWindow.percent, 'number', percent),
        field('noShowOutcome', t('orders.policy.noShow'), rules.noShow.outcome, 'select', {
          options: OUTCOMES.map(outcomeOption),
        }),
        field('noShowPercent', t('orders.policy.noShowPercent'), rules.noShow.percent, 'number', percent),
      ]),
    ]
  }

  // Builds the nested policy from the flat fields and throws a FieldError if the deposit
  // percentage is too high. A choice that can't be read falls back to no deposit or to a refund.
  function readPolicy(form: HTMLFormElement): Omit<CancellationPolicy, 'id'> {
    const values = formValues(form)
    // Rounds, so that 12.5 is stored as 13.
    const readWholeNumber = (name: string) => Math.round(Number(values[name]))
    const name = requiredText(form, 'name', 'orders.policy.nameRequired')
    const type = formChoice(form, 'depositType', ['none', 'percent', 'fixed']) ?? 'none'
    const readOutcome = (field: string) => formChoice(form, field, OUTCOMES) ?? 'refund'
    const hasDeposit = type !== 'none'
    // Tests the rounded number, the one that is stored. A value of 50000 passes as a fixed amount
    // but is refused as a percentage.
    if (type === 'percent' && readWholeNumber('depositValue') > MAX_PERCENT) {
      throw new FieldError('depositValue', t('form.max', { field: t('orders.policy.depositValue'), max: MAX_PERCENT }))
    }
    // Without a deposit, the value, the minimum and `required` are reset, whatever the fields
    // still hold. Choosing "none" after typing 50 stores 0, 0 and false.
    return {
      name,
      deposit: {
        type,
        value: hasDeposit ? readWholeNumber('depositValue') : 0,
        min: hasDeposit ? readWholeNumber('depositMin') : 0,
      },
      required: hasDeposit && values.required === true,
      refundWindowHours: readWholeNumber('refundWindowHours'),
      beforeWindow: formChoice(form, 'beforeWindow', ['refund', 'credit']) ?? 'refund',
      afterWindow: { outcome: readOutcome('afterOutcome'), percent: readWholeNumber('afterPercent') },
      noShow: { outcome: readOutcome('noShowOutcome'), percent: readWholeNumber('noShowPercent') },
    }
  }

  function finishSaving(): void {
    finishSheet(client, t('settings.applied'))
  }

  /** Opens the sheet of a policy. Without an id, it adds one. */
  function policySheet(id: string | undefined): void {
    const policy = findById(policies(), id)
    // Stops when the policy is gone. Going on would open an empty form and add a new policy
    // instead of editing the one that was tapped.
    if (id && !policy) throw new Error(t('error.UNKNOWN_POLICY'))
    // Chosen once per sheet, outside `save`. If a submit is repeated, it finds the same id and
    // replaces the policy instead of adding a second one.
    const policyId = policy?.id ?? `pol-${client.uid().slice(-8)}`
    const save = async (form: HTMLFormElement) => {
      const changedPolicy = { id: policyId, ...readPolicy(form) }
      // Looked up again at saving, so policies that were added to the state since the sheet opened
      // stay in the list.
      const existing = findById(policies(), policyId)
      const list = existing
        ? policies().map((row) => (row.id === policyId ? changedPolicy : row))
        : [...policies(), changedPolicy]
      await saveOrders({ policies: list })
      finishSaving()
    }
    const remove =
      policy &&
      textButton(t('orders.policy.delete'), 'orders-policy-delete', { id: policyId, danger: true, icon: 'trash' })
    const body: Content = [policyFields(policy ?? NEW_POLICY), remove]
    client.showModal(policy ? policyName(policy) : t('orders.policy.add'), body, save, { name: 'orders-policy' })
  }

  /**
   * Existing orders keep their copy of the policy. If it was the default for new ones, the built-in policy takes its
   * place.
   */
  async function deletePolicy(id: string): Promise<void> {
    // Takes the default out, so that it can be left out of the new object. saveOrders wouldn't do
    // here, because it merges into the current settings and would bring the old default back.
    const { defaultPolicyId, ...otherSettings } = orderSettings()
    // Deleting "pol-a" while it is the default gives false, and spreading false adds no key.
    // Deleting "pol-b" instead keeps "pol-a" as the default.
    const defaultPolicy = defaultPolicyId && defaultPolicyId !== id && { defaultPolicyId }
    const remaining = policies().filter((policy) => policy.id !== id)
    await client.command('settings.update', { orders: { ...otherSettings, policies: remaining, ...defaultPolicy } })
    finishSaving()
  }

  // The row for adding has no policy id, and policySheet then starts a new policy.
  const actions: ActionTable = {
    'orders-policy': ({ dataset }) => policySheet(dataset.id),
    'orders-policy-delete': ({ dataset }) => deletePolicy(dataset.id ?? ''),
  }
  const change: readonly FieldListener[] = [{ in: 'page:settings', on: '[data-orders-setting]', run: applyOrders }]
  return { page, actions, change } satisfies Screen & Record<string, unknown>
}
