/*
 * Runs the no-sale flow with a store that requires a reason and a command that always rejects, and
 * logs the effects in `steps`. A lone 'refused' means that the sheet wasn't closed and the drawer
 * wasn't opened.
 */
import { expect, test } from 'vitest'
import { shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { fakeForm } from '../ui/fake-form.ts'
import { createNoSale } from './no-sale.ts'

test('the reason for opening the drawer stays on the screen if no manager approves it', async () => {
  const steps: string[] = []
  const client = {
    state: shop({ stores: [{ id: 'main', noSaleReasonRequired: true }] } as never),
    page: { activeStore: 'main' },
    command: () => Promise.reject(new Error('Approval cancelled.')),
    async showModal(...[, , submit]: Parameters<Client['showModal']>) {
      await Promise.resolve(submit?.(fakeForm({ reason: 'Change for a taxi' }))).catch(() => steps.push('refused'))
    },
    closeModal: () => steps.push('closed'),
    showError: () => steps.push('refused'),
  }
  await createNoSale(client as unknown as Client)(() => steps.push('opened'))
  // The flow doesn't await `showModal`, so the rejection may still be on its way here.
  await Promise.resolve()
  expect(steps).toEqual(['refused'])
})
