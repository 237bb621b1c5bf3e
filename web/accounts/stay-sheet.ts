/*
 * Opens a sheet to edit an account's holder and, for a stay, its departure, then sends the edit as
 * one command. The tile and the action share the name `tf-stay`, and the caller learns of a
 * successful save through `onSaved`.
 */
import { isFolioKind } from '../../shared/accounts/folios.ts'
import { editedMembers } from '../../shared/schemas/changes.ts'
import { runsShop } from '../../shared/schemas/role-rights.ts'
import { type Account, findAccount } from '../../shared/value/account.ts'
import type { ActionTable, Client, OpensSheets } from '../client/client.ts'
import { finishSheet } from '../client/finish-sheet.ts'
import { t } from '../i18n.ts'
import { formText } from '../ui/forms.ts'
import { html } from '../ui/html.ts'
import { tile } from '../ui/kit.ts'
import { notice } from '../ui/states.ts'
import { createStayFields, noonOnDay } from './stay-fields.ts'

/** Changes the departure and the holder of a stay, or the customer whose bills a company pays. */

type StayClient = Pick<Client, 'state' | 'command' | 'now' | OpensSheets>

/**
 * Gives false rather than a tile for other kinds of account, for closed ones, and for roles that
 * don't run the shop.
 */
export const stayTile = (client: Pick<Client, 'role'>, { id, kind, status }: Account) =>
  isFolioKind(kind) &&
  status !== 'closed' &&
  runsShop(client.role()) &&
  (kind === 'folio'
    ? tile('clock', t('folios.stay'), 'tf-stay', id)
    : tile('customers', t('folios.holder'), 'tf-stay', id))

export function createStaySheet(client: StayClient, document: Document, onSaved: (id: string) => unknown) {
  const { holderField, stayFields, listeners } = createStayFields(client, document)

  function openSheet(id: string): void {
    const account = findAccount(client.state, id)
    if (!account) throw new Error(t('error.UNKNOWN_ACCOUNT'))
    const [customerId, to] = [account.customerId ?? '', account.to ?? '']
    const isStay = account.kind === 'folio'
    const help = notice(t(isStay ? 'folios.stayHelp' : 'folios.holderHelp'))
    // An account that already has a departure gets the date field whatever its kind; otherwise
    // saving would find no day for it in the form.
    const body = html`${help}${isStay || to ? stayFields({ customerId, to }) : holderField(customerId)}`
    async function save(form: HTMLFormElement): Promise<void> {
      const [newCustomerId, day] = [formText(form, 'customerId'), formText(form, 'to')]
      // Empty fields become null, which stands for no holder or no departure. A chosen day is
      // saved as noon, device time.
      const stay = { customerId: newCustomerId || null, to: day ? noonOnDay(day) : null }
      // Compares with the account as it was when the sheet opened. If the command fails, the sheet
      // isn't finished and `onSaved` isn't called.
      await client.command('account.update', { id, ...editedMembers(account, stay) })
      finishSheet(client, t('accounts.saved'))
      onSaved(id)
    }
    client.showModal(`${t(isStay ? 'folios.stay' : 'folios.holder')} · ${account.label}`, body, save, {
      name: 'folio-stay',
      ...listeners,
    })
  }

  return { actions: { 'tf-stay': ({ dataset }) => openSheet(dataset.id ?? '') } satisfies ActionTable }
}
