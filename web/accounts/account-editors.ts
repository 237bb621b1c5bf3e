/*
 * Builds the forms that change an account's terms, debt or status, and one for the shop's default
 * terms. A tap arrives through the action table, which passes on the account's id from the tapped
 * element. Most editors hand a description to `openEditor`, whose submit turns the form into
 * command data, tells the caller, finishes the sheet and opens the account again. The default
 * terms go through `saveEntity` instead, as they belong to the store. Forms are read on submit, so
 * a required value that is missing stops the sheet before anything is sent.
 */
import { isFolioKind } from '../../shared/accounts/folios.ts'
import { OPEN_KINDS } from '../../shared/accounts/open.ts'
import { endOfDay } from '../../shared/core/business-day.ts'
import { findById } from '../../shared/core/validate.ts'
import type { CommandData, CommandType } from '../../shared/engine/commands.ts'
import { editedMembers } from '../../shared/schemas/changes.ts'
import { LIMIT_POLICIES } from '../../shared/schemas/stores.ts'
import { MAIN_STORE } from '../../shared/state/shops.ts'
import { customerAccountId, findAccount } from '../../shared/value/account.ts'
import { chargedReceipts, receivableBalances } from '../../shared/value/ledger.ts'
import type { ActionTable, Client, OpensSheets, SheetOptions } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { type TextKey, t } from '../i18n.ts'
import { saveEntity } from '../shell/entities.ts'
import { FieldError, requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'
import { type FieldOptions, field, fieldGroup, textField } from '../ui/fields.ts'
import { formChoice, formText, formValues } from '../ui/forms.ts'
import { html, type Markup } from '../ui/html.ts'
import { notice } from '../ui/states.ts'
import { kindName, MAX_LABEL, openAccountOptions } from './account-words.ts'
import { accountId } from './folio-id.ts'

/** Sheets that change an account. Each sends one command, then reopens the account with its new figures. */

type EditorClient = Pick<Client, 'state' | 'page' | 'command' | 'uid' | 'role' | 'roleId' | OpensSheets>

/**
 * `onChange` runs after a command has succeeded and before `openSheet`, so the caller can refresh
 * what it shows before the account is drawn again.
 */
interface EditorDeps {
  openSheet(id: string): unknown
  onChange(): void
}

/**
 * In days. Limits the input of each terms field, and `requiredDays` checks it again for the shop's
 * defaults.
 */
const MAX_TERMS = 365
/** Of a shop that has never saved its own. */
const DEFAULT_TERMS = {
  accountLimitPolicy: 'warn',
  accountTermsDays: 0,
  businessTermsDays: 30,
  accountVerifyName: false,
} as const

/** Ignores all but digits, such as separators. Null if there are none. */
function formNumber(form: HTMLFormElement, name: string): number | null {
  const digits = formText(form, name).replace(/\D/g, '')
  // Both “25.000” and “25,000” give 25000. A typed “0” gives 0 and not null, as the text “0” is
  // truthy: callers rely on this to tell zero from a blank field.
  return digits ? Number(digits) : null
}

/**
 * Starts blank and isn't required: `amountData` then leaves the amount out of the command.
 */
const amountField = (): Markup =>
  field('amount', t('accounts.amount'), '', 'number', { min: 0, help: t('accounts.amountHelp') })

const policyOptions = () => LIMIT_POLICIES.map((id) => ({ id, name: t(`accounts.policy.${id}`) }))

/**
 * `options` is spread last, so a caller can add help or override the range.
 */
const termsField = (name: string, label: TextKey, value: number | null, options: FieldOptions = {}): Markup =>
  field(name, t(label), value, 'number', { min: 0, max: MAX_TERMS, step: 1, ...options })

export function createAccountEditors(client: EditorClient, { openSheet, onChange }: EditorDeps) {
  // Called again on submit, so the command carries the store that is active then, not the one from
  // when the sheet opened.
  const storeId = () => client.page.activeStore || MAIN_STORE
  const isOwner = () => client.role() === 'owner'

  // `T` ties `data` to `type`: a form can build no other data than its command takes. Members
  // inherited from `SheetOptions`, such as `name` or `danger`, go to the modal untouched.
  interface Editor<T extends CommandType> extends SheetOptions {
    title: string
    body: Markup
    type: T
    data(form: HTMLFormElement): CommandData<T>
    done: TextKey
    /** The account to reopen afterwards. */
    id: string | null
  }

  /** Opens a sheet that sends one command. */
  function openEditor<T extends CommandType>({ title, body, type, data, done, id, ...options }: Editor<T>): void {
    // The order matters. If the command is refused, the steps below don't run: the caller isn't
    // told of a change and no success text appears. The account opens last, when the state holds
    // its new figures.
    async function submit(form: HTMLFormElement): Promise<void> {
      await client.command(type, data(form))
      onChange()
      finishSheet(client, t(done))
      if (id) await openSheet(id)
    }
    // The button repeats the title unless `options` has its own `submit`, as in the account form:
    // the spread comes later and wins.
    client.showModal(title, body, submit, { submit: title, ...options })
  }

  // ---------- name and terms ----------

  /** Opens the form of an account, or of a new one if `id` is null. */
  function accountEditor(id: string | null): void {
    const account = id === null ? null : findAccount(client.state, id)
    // An id that finds no account opens nothing, whereas null goes on to the form of a new
    // account.
    if (id !== null && !account) return
    const isCustomer = account?.kind === 'customer'
    const kinds = OPEN_KINDS.map((id) => ({ id, name: isFolioKind(id) ? kindName(id) : t(`accounts.kind.${id}`) }))
    // The kind can be chosen for a new account only; an update never sends it. For an existing
    // account this is false and leaves no field in the form.
    const type = !account && field('kind', t('accounts.type'), 'folio', 'select', { full: true, options: kinds })
    const name = !isCustomer && textField('label', t('accounts.name'), account?.label, MAX_LABEL, { required: true })
    const limitOptions = { money: true, min: 0, help: t('accounts.limitHelp') }
    const limit = field('creditLimit', t('accounts.limit'), account?.creditLimit, 'number', limitOptions)
    // The entry with the empty id stands for no policy of its own, so that the shop's applies.
    const options = [{ id: '', name: t('accounts.shopDefault') }, ...policyOptions()]
    const policy = field('limitPolicy', t('accounts.policyLabel'), account?.limitPolicy, 'select', { options })
    const days = termsField('termsDays', 'accounts.terms', account?.termsDays ?? null, {
      help: t('accounts.termsHelp'),
    })
    const body = html`${type}${name}${limit}${policy}${days}`

    // Null means that the account has no value of its own. An update can send it to clear a limit
    // that was set before, while opening an account leaves such members out.
    function readTerms(form: HTMLFormElement) {
      const limitPolicy = formChoice(form, 'limitPolicy', LIMIT_POLICIES) ?? null
      return { creditLimit: formNumber(form, 'creditLimit'), limitPolicy, termsDays: formNumber(form, 'termsDays') }
    }
    const readLabel = (form: HTMLFormElement) => requiredText(form, 'label', 'accounts.nameRequired')
    const common = { body, submit: t('common.save'), done: 'accounts.saved', id, name: 'account-editor' } as const
    if (account) {
      // The form of a customer's account has no name field, so asking for a required label would
      // block each save.
      const labelData = (form: HTMLFormElement) => (isCustomer ? {} : { label: readLabel(form) })
      // Compares the form with the account as it was when the sheet opened. The id is added
      // separately, as the command needs it even though it never changes.
      const data = (form: HTMLFormElement) => ({
        id: account.id,
        ...editedMembers(account, { ...labelData(form), ...readTerms(form) }),
      })
      openEditor({ ...common, title: t('accounts.edit'), type: 'account.update', data })
      return
    }
    // `common.id` is null here, so no account sheet opens after the new account is saved.
    openEditor({
      ...common,
      title: t('accounts.new'),
      type: 'account.open',
      data(form) {
        // A blank limit and terms of 14 days leave just `{ termsDays: 14 }`. Zero is kept: it was
        // typed.
        const typedTerms = Object.entries(readTerms(form)).filter(([, value]) => value !== null)
        const kind = formChoice(form, 'kind', OPEN_KINDS) ?? 'folio'
        // The id is made on submit, and `requiredText` refuses a missing name before the command
        // is sent.
        return { id: accountId(client.uid()), kind, label: readLabel(form), ...Object.fromEntries(typedTerms) }
      },
    })
  }

  // ---------- debts ----------

  /**
   * Accounts that can take over the debt. Includes customers whose goods were charged to this account: they pay if
   * their insurer refuses.
   */
  function targetField(id: string): Markup {
    const { state } = client
    // A receipt without a customer adds nothing, since `flatMap` flattens the empty array away.
    const buyers = [...chargedReceipts(state, id)].flatMap(({ customerId }) => customerId ?? [])
    // The three sources overlap and none is enough alone. A customer who never owed anything may
    // have neither a row nor a balance, and gets in through the receipts. `openAccountOptions`
    // then drops duplicates, closed accounts and the account that gives the debt away.
    const ids = [
      ...(state.accounts ?? []).map((row) => row.id),
      ...receivableBalances(state).keys(),
      ...buyers.map(customerAccountId),
    ]
    const options = openAccountOptions(state, id, ids)
    const fieldOptions = { required: true, full: true, options }
    // Preselects the first account. With no options the value is undefined, and `requiredTarget`
    // guards the submit.
    return field('toAccountId', t('accounts.transferTo'), options[0]?.id, 'select', fieldOptions)
  }

  const requiredTarget = (form: HTMLFormElement) => requiredText(form, 'toAccountId', 'accounts.targetRequired')

  // Leaves the member out instead of sending null; a transfer without an amount moves the whole
  // debt. A typed 0 is still sent as 0.
  const amountData = (amount: number | null) => (amount === null ? {} : { amount })

  /** Opens the sheet to move a debt to another account. */
  const transferEditor = (id: string) =>
    openEditor({
      title: t('accounts.transfer'),
      body: html`${targetField(id)}${amountField()}${reasonField(t('accounts.reason'))}`,
      type: 'account.transfer',
      // Fields are checked from top to bottom: if both the target and the reason are missing, the
      // target is reported first.
      data: (form) => ({
        fromAccountId: id,
        toAccountId: requiredTarget(form),
        ...amountData(formNumber(form, 'amount')),
        reason: requiredText(form, 'reason', 'accounts.reasonRequired'),
        storeId: storeId(),
      }),
      done: 'accounts.transferred',
      id,
      name: 'account-transfer',
    })

  /** Opens the sheet to close the account and move its balance to another one. */
  function carryEditor(id: string): void {
    const dueField = field('dueAt', t('accounts.dueAt'), '', 'date', { full: true, help: t('accounts.dueAtHelp') })
    // Sends the same command as `closeEditor`. What makes it move the balance is `carryTo`.
    openEditor({
      title: t('accounts.carry'),
      body: html`${notice(t('accounts.carryHelp'))}${targetField(id)}${dueField}${reasonField(t('accounts.reason'))}`,
      type: 'account.close',
      data(form) {
        const day = formText(form, 'dueAt')
        // The picked day counts in full, so the debt falls due at its end. A blank date stays an
        // empty string, and the spread below then adds no `dueAt`.
        const dueAt = day && endOfDay(day)
        const carryTo = { accountId: requiredTarget(form), ...(dueAt && { dueAt }) }
        return { id, carryTo, reason: requiredText(form, 'reason', 'accounts.reasonRequired'), storeId: storeId() }
      },
      done: 'accounts.carried',
      id,
      name: 'account-carry',
    })
  }

  /** Opens the sheet to give up a debt. */
  function writeoffEditor(id: string): void {
    // Checked before the sheet opens, so others never get to fill in the form.
    if (!isOwner()) throw new Error(t('auth.ownerOnly'))
    openEditor({
      title: t('accounts.writeoff'),
      body: html`${notice(t('accounts.writeoffHelp'), 'warn')}${amountField()}${reasonField(t('accounts.reason'))}`,
      type: 'account.writeoff',
      data: (form) => ({
        accountId: id,
        ...amountData(formNumber(form, 'amount')),
        reason: requiredText(form, 'reason', 'accounts.reasonRequired'),
        storeId: storeId(),
      }),
      done: 'accounts.writtenOff',
      id,
      danger: true,
      name: 'account-writeoff',
    })
  }

  /** Opens the sheet to reopen a closed account. */
  const reopenEditor = (id: string) =>
    openEditor({
      title: t('accounts.reopen'),
      body: reasonField(t('accounts.reason')),
      type: 'account.reopen',
      // Unlike the other debt and closing commands, this one names no store.
      data: (form) => ({ id, reason: requiredText(form, 'reason', 'accounts.reasonRequired') }),
      done: 'accounts.reopened',
      id,
      name: 'account-reopen',
    })

  /** Asks whether to close the account. */
  const closeEditor = (id: string) =>
    openEditor({
      title: t('accounts.close'),
      body: html`<p>${t('accounts.closeHelp')}</p>`,
      type: 'account.close',
      // Has neither a reason nor a target, so the dialog is a plain question with no fields to
      // read.
      data: () => ({ id, storeId: storeId() }),
      done: 'accounts.closed',
      id,
      kind: 'dialog',
      name: 'account-close',
    })

  // ---------- default terms of the shop ----------

  /** Opens the form of the shop's default terms. */
  function settingsEditor(): void {
    const store = findById(client.state.stores, storeId())
    // A missing store ends here too, with the same message, so `store` is known to exist below.
    if (!isOwner() || !store) throw new Error(t('auth.ownerOnly'))
    // The store's own values win over the defaults. A store that has saved nothing shows 30 days
    // for businesses and 0 for customers.
    const shown = { ...DEFAULT_TERMS, ...store }
    const policy = field('accountLimitPolicy', t('accounts.policyLabel'), shown.accountLimitPolicy, 'select', {
      full: true,
      help: t('accounts.policyHelp'),
      options: policyOptions(),
    })
    const terms = html`${termsField('accountTermsDays', 'accounts.customerTerms', shown.accountTermsDays)}${termsField('businessTermsDays', 'accounts.businessTerms', shown.businessTermsDays)}`
    const verify = field('accountVerifyName', t('folios.verifyName'), shown.accountVerifyName, 'checkbox', {
      full: true,
      help: t('folios.verifyHelp'),
    })
    // Blank isn't allowed here, unlike in an account's own terms, which can fall back on the
    // shop's. 0 and 365 pass, 366 is refused.
    function requiredDays(form: HTMLFormElement, name: string): number {
      const days = formNumber(form, name)
      if (days === null || days > MAX_TERMS) throw new FieldError(name, t('accounts.termsInvalid'))
      return days
    }
    // Both numbers are read before the save, so an error in the second leaves the first unsaved
    // too.
    const submit = async (form: HTMLFormElement): Promise<void> => {
      const accountTermsDays = requiredDays(form, 'accountTermsDays')
      const businessTermsDays = requiredDays(form, 'businessTermsDays')
      const accountLimitPolicy = formChoice(form, 'accountLimitPolicy', LIMIT_POLICIES) ?? null
      const accountVerifyName = formValues(form).accountVerifyName === true
      const terms = { accountLimitPolicy, accountTermsDays, businessTermsDays, accountVerifyName }
      // Compares with `shown`, not with `store`, so defaults that were merely displayed aren't
      // stored. If 30 becomes 45 and the rest is left alone, just `businessTermsDays` is saved.
      await saveEntity(client, 'stores', shown, { id: store.id, ...terms })
      finishSheet(client, t('accounts.saved'))
    }
    const body = fieldGroup(store.name || store.id, html`${policy}${terms}${verify}`)
    client.showModal(t('accounts.settings'), body, submit, { name: 'account-settings' })
  }

  // A missing id becomes an empty string and not null, because null would make `accountEditor`
  // offer a new account.
  const withAccountId =
    (open: (id: string) => void) =>
    ({ dataset }: HTMLElement) =>
      open(dataset.id ?? '')
  const actions: ActionTable = {
    'folio-new': () => accountEditor(null),
    'folio-edit': withAccountId(accountEditor),
    'folio-transfer': withAccountId(transferEditor),
    'folio-carry': withAccountId(carryEditor),
    'folio-writeoff': withAccountId(writeoffEditor),
    'folio-reopen': withAccountId(reopenEditor),
    'folio-close': withAccountId(closeEditor),
    'folio-settings': settingsEditor,
  }
  return { actions }
}
