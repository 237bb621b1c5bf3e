import { findById } from '../../shared/core/validate.ts'
import type { Client } from '../client/client.ts'
import { t } from '../i18n.ts'
import { requiredText } from '../shell/form-check.ts'
import { reasonField } from '../shell/reason.ts'

const MAX_REASON_LENGTH = 120

type NoSaleClient = Pick<Client, 'state' | 'page' | 'command' | 'showModal' | 'closeModal'>

/** Records that the drawer is opened without a sale, with a reason if the shop asks for one, and then opens it. */
export function createNoSale(client: NoSaleClient) {
  return async function noSaleOpening(openDrawer: () => unknown): Promise<void> {
    const storeId = client.page.activeStore
    const record = (reason?: string) =>
      client.command('drawer.open', { origin: 'no_sale', storeId, ...(reason && { reason }) })
    if (!findById(client.state.stores, storeId)?.noSaleReasonRequired) {
      await record()
      await openDrawer()
      return
    }
    const submit = async (form: HTMLFormElement) => {
      // The reason stays if a manager has to approve and doesn't.
      await record(requiredText(form, 'reason', 'error.REASON_REQUIRED'))
      client.closeModal()
      await openDrawer()
    }
    client.showModal(t('drawer.noSaleTitle'), reasonField(t('drawer.reason'), { longest: MAX_REASON_LENGTH }), submit, {
      kind: 'sheet',
      submit: t('drawer.open'),
      name: 'no-sale',
      autofocus: '[name="reason"]',
    })
  }
}
