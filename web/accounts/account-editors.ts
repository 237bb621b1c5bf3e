import { isFolioKind } from '../../shared/accounts/folios.ts'
import { OPEN_KINDS } from '../../shared/accounts/open.ts'
import { endOfDay } from '../../shared/core/business-day.ts'
import { clone } from '../../shared/core/json.ts'
import { findById } from '../../shared/core/validate.ts'
import type { CommandData, CommandType } from '../../shared/engine/commands.ts'
import { LIMIT_POLICIES } from '../../shared/schemas/stores.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { customerAccountId, findAccount } from '../../shared/value/account.ts'
import { chargedReceipts, receivableBalances } from '../../shared/value/ledger.ts'
import type { ActionTable, Client, OpensSheets, SheetOptions } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { type TextKey, t } from '../i18n.ts'
import { FieldError, requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { type FieldOptions, field, fieldGroup, textField } from '../ui/fields.ts'
import { formChoice, formText, formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { kindName, MAX_LABEL, otherAccounts } from './account-words.ts'
import { accountId } from './folio-id.ts'

/** What the office changes on an account. Each sheet sends one command, and the account opens again with its new figures. */

type EditorClient = Pick<Client, 'state' | 'page' | 'command' | 'uid' | 'role' | OpensSheets>

interface EditorDeps {
  openSheet(id: string): unknown
  wrote(): void
}

const MAX_TERMS = 365

/** The digits of a field; null where it has none. */
function numberIn(form: HTMLFormElement, name: string): number | null {
  const digits = formText(form, name).replace(/\D/g, '')
  return digits ? Number(digits) : null
}

const amountField = (): Markup =>
  field('amount', t('accounts.amount'), '', 'number', { min: 0, help: t('accounts.amountHelp') })

const policies = () => LIMIT_POLICIES.map((id) => ({ id, name: t(`accounts.policy.${id}`) }))

const termsField = (name: string, label: TextKey, value: number | null, options: FieldOptions = {}): Markup =>
  field(name, t(label), value, 'number', { min: 0, max: MAX_TERMS, step: 1, ...options })

export function createAccountEditors(client: EditorClient, { openSheet, wrote }: EditorDeps) {
  const storeId = () => client.page.activeStore || MAIN_STORE
  const isOwner = () => client.role() === 'owner'

  interface Editor<T extends CommandType> extends SheetOptions {
    title: string
    body: Markup
    type: T
    data(form: HTMLFormElement): CommandData<T>
    done: TextKey
    /** The account that opens again. */
    id: string | null
  }

  function edit<T extends CommandType>({ title, body, type, data, done, id, ...options }: Editor<T>): void {
    async function submit(form: HTMLFormElement): Promise<void> {
      await client.command(type, data(form))
      wrote()
      finishSheet(client, t(done))
      if (id) await openSheet(id)
    }
    client.showModal(title, body, submit, { submit: title, ...options })
  }

  // ---------- the account itself ----------

  function accountEditor(id: string | null): void {
    const account = id === null ? null : findAccount(client.state, id)
    if (id !== null && !account) return
    const own = account?.kind === 'customer'
    const kinds = OPEN_KINDS.map((id) => ({ id, name: isFolioKind(id) ? kindName(id) : t(`accounts.kind.${id}`) }))
    const type = !account && field('kind', t('accounts.type'), 'folio', 'select', { full: true, options: kinds })
    const name = !own && textField('label', t('accounts.name'), account?.label, MAX_LABEL, { required: true })
    const optional = { money: true, min: 0, help: t('accounts.limitHelp') }
    const limit = field('creditLimit', t('accounts.limit'), account?.creditLimit, 'number', optional)
    const options = [{ id: '', name: t('accounts.shopDefault') }, ...policies()]
    const policy = field('limitPolicy', t('accounts.policyLabel'), account?.limitPolicy, 'select', { options })
    const days = termsField('termsDays', 'accounts.terms', account?.termsDays ?? null, {
      help: t('accounts.termsHelp'),
    })
    const body = html`${type}${name}${limit}${policy}${days}`

    function terms(form: HTMLFormElement) {
      const limitPolicy = formChoice(form, 'limitPolicy', LIMIT_POLICIES) ?? null
      return { creditLimit: numberIn(form, 'creditLimit'), limitPolicy, termsDays: numberIn(form, 'termsDays') }
    }
    const named = (form: HTMLFormElement) => requiredText(form, 'label', 'accounts.nameRequired')
    const common = { body, submit: t('common.save'), done: 'accounts.saved', id, name: 'account-editor' } as const
    if (account) {
      const label = (form: HTMLFormElement) => (own ? {} : { label: named(form) })
      const data = (form: HTMLFormElement) => ({ id: account.id, ...label(form), ...terms(form) })
      edit({ ...common, title: t('accounts.edit'), type: 'account.update', data })
      return
    }
    edit({
      ...common,
      title: t('accounts.new'),
      type: 'account.open',
      data(form) {
        const given = Object.entries(terms(form)).filter(([, value]) => value !== null)
        const kind = formChoice(form, 'kind', OPEN_KINDS) ?? 'folio'
        return { id: accountId(client.uid()), kind, label: named(form), ...Object.fromEntries(given) }
      },
    })
  }

  // ---------- what it owes ----------

  /** Who else may owe it: also whoever took the goods home, where their insurer doesn't pay. */
  function targetField(id: string): Markup {
    const { state } = client
    const buyers = [...chargedReceipts(state, id)].flatMap(({ customerId }) => customerId ?? [])
    const ids = [
      ...(state.accounts ?? []).map((row) => row.id),
      ...receivableBalances(state).keys(),
      ...buyers.map(customerAccountId),
    ]
    const options = otherAccounts(state, id, ids)
    const needed = { required: true, full: true, options }
    return field('toAccountId', t('accounts.transferTo'), options[0]?.id, 'select', needed)
  }

  const targetIn = (form: HTMLFormElement) => requiredText(form, 'toAccountId', 'accounts.targetRequired')

  const given = (amount: number | null) => (amount === null ? {} : { amount })

  const transferEditor = (id: string) =>
    edit({
      title: t('accounts.transfer'),
      body: html`${targetField(id)}${amountField()}${reasonField(t('accounts.reason'))}`,
      type: 'account.transfer',
      data: (form) => ({
        fromAccountId: id,
        toAccountId: targetIn(form),
        ...given(numberIn(form, 'amount')),
        reason: requiredText(form, 'reason', 'accounts.reasonRequired'),
        storeId: storeId(),
      }),
      done: 'accounts.transferred',
      id,
      name: 'account-transfer',
    })

  function carryEditor(id: string): void {
    const due = field('dueAt', t('accounts.dueAt'), '', 'date', { full: true, help: t('accounts.dueAtHelp') })
    edit({
      title: t('accounts.carry'),
      body: html`${notice(t('accounts.carryHelp'))}${targetField(id)}${due}${reasonField(t('accounts.reason'))}`,
      type: 'account.close',
      data(form) {
        const day = formText(form, 'dueAt')
        const dueAt = day && endOfDay(day)
        const carryTo = { accountId: targetIn(form), ...(dueAt && { dueAt }) }
        return { id, carryTo, reason: requiredText(form, 'reason', 'accounts.reasonRequired'), storeId: storeId() }
      },
      done: 'accounts.carried',
      id,
      name: 'account-carry',
    })
  }

  function writeoffEditor(id: string): void {
    if (!isOwner()) throw new Error(t('auth.ownerOnly'))
    edit({
      title: t('accounts.writeoff'),
      body: html`${notice(t('accounts.writeoffHelp'), 'warn')}${amountField()}${reasonField(t('accounts.reason'))}`,
      type: 'account.writeoff',
      data: (form) => ({
        accountId: id,
        ...given(numberIn(form, 'amount')),
        reason: requiredText(form, 'reason', 'accounts.reasonRequired'),
        storeId: storeId(),
      }),
      done: 'accounts.writtenOff',
      id,
      danger: true,
      name: 'account-writeoff',
    })
  }

  const reopenEditor = (id: string) =>
    edit({
      title: t('accounts.reopen'),
      body: reasonField(t('accounts.reason')),
      type: 'account.reopen',
      data: (form) => ({ id, reason: requiredText(form, 'reason', 'accounts.reasonRequired') }),
      done: 'accounts.reopened',
      id,
      name: 'account-reopen',
    })

  const closeEditor = (id: string) =>
    edit({
      title: t('accounts.close'),
      body: html`<p>${t('accounts.closeHelp')}</p>`,
      type: 'account.close',
      data: () => ({ id, storeId: storeId() }),
      done: 'accounts.closed',
      id,
      kind: 'dialog',
      name: 'account-close',
    })

  // ---------- what the shop agrees with everybody ----------

  function settingsEditor(): void {
    const store = findById(client.state.stores, storeId())
    if (!isOwner() || !store) throw new Error(t('auth.ownerOnly'))
    const chosen = store.accountLimitPolicy ?? 'warn'
    const policy = field('accountLimitPolicy', t('accounts.policyLabel'), chosen, 'select', {
      full: true,
      help: t('accounts.policyHelp'),
      options: policies(),
    })
    const terms = html`${termsField('accountTermsDays', 'accounts.customerTerms', store.accountTermsDays ?? 0)}${termsField('businessTermsDays', 'accounts.businessTerms', store.businessTermsDays ?? 30)}`
    const verify = field('accountVerifyName', t('folios.verifyName'), store.accountVerifyName === true, 'checkbox', {
      full: true,
      help: t('folios.verifyHelp'),
    })
    function termsIn(form: HTMLFormElement, name: string): number {
      const days = numberIn(form, name)
      if (days === null || days > MAX_TERMS) throw new FieldError(name, t('accounts.termsInvalid'))
      return days
    }
    const submit = async (form: HTMLFormElement): Promise<void> => {
      const accountTermsDays = termsIn(form, 'accountTermsDays')
      const businessTermsDays = termsIn(form, 'businessTermsDays')
      const accountLimitPolicy = formChoice(form, 'accountLimitPolicy', LIMIT_POLICIES) ?? null
      const accountVerifyName = formValues(form).accountVerifyName === true
      // As it is now: a colleague may have changed the shop since the sheet opened.
      const current = clone(findById(client.state.stores, store.id) ?? store)
      await client.command(
        'entity.upsert',
        { ...current, accountLimitPolicy, accountTermsDays, businessTermsDays, accountVerifyName },
        { entity: 'stores' },
      )
      finishSheet(client, t('accounts.saved'))
    }
    const body = fieldGroup(store.name || store.id, html`${policy}${terms}${verify}`)
    client.showModal(t('accounts.settings'), body, submit, { name: 'account-settings' })
  }

  const ofAccount =
    (open: (id: string) => void) =>
    ({ dataset }: HTMLElement) =>
      open(dataset.id ?? '')
  const actions: ActionTable = {
    'folio-new': () => accountEditor(null),
    'folio-edit': ofAccount(accountEditor),
    'folio-transfer': ofAccount(transferEditor),
    'folio-carry': ofAccount(carryEditor),
    'folio-writeoff': ofAccount(writeoffEditor),
    'folio-reopen': ofAccount(reopenEditor),
    'folio-close': ofAccount(closeEditor),
    'folio-settings': settingsEditor,
  }
  return { actions }
}
