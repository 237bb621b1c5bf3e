/*
 * Opens a submitted report in the review sheet through a stub client and checks from the captured
 * markup whether the approval button is there.
 */
import { expect, test } from 'vitest'
import type { State } from '../../shared/state/model.ts'
import { NOON, shop } from '../../shared/testing/shop.ts'
import type { Client } from '../client/client.ts'
import { createReview } from './review.ts'

test('managers who may not approve reports aren’t offered to approve their own', () => {
  const report = { id: 'loss', type: 'stock_op', status: 'submitted', storeId: 'main', actor: 'ana', createdAt: NOON }
  const staffDocuments = [{ ...report, lines: [], photos: [], data: {} }]
  // The role is manager in both runs, so the result depends on the rights alone.
  const staff = [{ id: 'ana', name: 'Ana', role: 'manager' }]
  const offersApproval = (rights: readonly string[]): boolean => {
    let body = ''
    const client = {
      state: shop({ staff, staffDocuments } as unknown as Partial<State>),
      can: (right: string) => rights.includes(right),
      showModal(_title: string, content: unknown) {
        body = String(content)
      },
    }
    const { actions } = createReview(client as unknown as Client, { actorId: () => 'ana' })
    // The handler reads just dataset.id, so a plain object can stand for the button.
    actions.document({ dataset: { id: 'loss' } } as unknown as HTMLElement)
    return body.includes('review-apply')
  }
  expect([['stock.submit', 'stock.review'], ['stock.submit']].map(offersApproval)).toEqual([true, false])
})
