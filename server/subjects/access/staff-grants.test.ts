/*
 * Follows one grant through renewal, sales, refusal and the member's departure. The steps share
 * one clock and the latest payload, so each builds on the one before.
 */
import { expect, test } from 'vitest'
import { command } from '../../../shared/testing/shop.ts'
import { coffeeSale, openTill } from '../../testing.ts'

const DAY = 86_400_000

test('a staff member’s grant can be renewed for weeks without a PIN, as long as the member is active', async () => {
  const { till, owner, push, grant, clock } = await openTill()
  // Renewal returns only a new payload, so the first grant's proof is kept and joined to each
  // later one.
  const [first = '', proof = ''] = grant.split('.')
  // A refused payload gives an empty list, which becomes undefined here.
  const renew = async (payload: string, by = till) => {
    const [, { grants }] = await by('POST /api/staff/grant/renew', { payloads: [payload] })
    return (grants as Array<{ payload: string }>)[0]?.payload
  }
  const sell = (payload: string, id: string) =>
    push(coffeeSale({ id, grant: `${payload}.${proof}`, at: new Date(clock.now).toISOString() }))

  let payload = first
  for (let week = 0; week < 3; week++) {
    // Six days stay within the grant's seven. Three rounds add up to 18 days, which the first
    // payload can't outlast.
    clock.now += 6 * DAY
    payload = (await renew(payload)) ?? ''
    expect(await sell(payload, `sale-${week}`)).toEqual([200])
  }
  expect(await sell(first, 'old')).toEqual([409, 'STAFF_GRANT_EXPIRED'])

  const facts = JSON.parse(Buffer.from(payload, 'base64url').toString())
  const forged = ({ mark, ...more }: Record<string, unknown>) =>
    Buffer.from(JSON.stringify({ ...facts, ...more, ...(mark !== null && { mark: facts.mark }) })).toString('base64url')
  for (const one of [first, forged({ staffId: 'owner' }), forged({ staffId: 'owner', mark: null }), 'nothing', '']) {
    expect(await renew(one)).toBeUndefined()
  }
  // Shows that the member can still renew, so the refusal below comes from deactivating them.
  expect(await renew(payload)).toBeDefined()

  const { staff } = (await owner('GET /api/bootstrap'))[1].state as { staff: Array<{ id: string }> }
  const ana = { ...staff.find(({ id }) => id === 'ana'), active: false }
  const leave = command('entity.upsert', ana, { entity: 'staff', actor: 'owner', deviceId: 'office' })
  await owner('POST /api/commands', { commands: [leave] })
  expect(await renew(payload)).toBeUndefined()
})
