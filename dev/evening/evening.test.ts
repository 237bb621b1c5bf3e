import { afterAll, beforeAll, expect, test } from 'vitest'
import { buildPlayers, type Player } from './player.ts'

/** So few seeds whose evenings meet all that is named below. */
const EVENINGS = [1, 6]

let players: Awaited<ReturnType<typeof buildPlayers>>
let player: Player
const coverage = new Set<string>()
beforeAll(async () => {
  players = await buildPlayers()
  player = players.startPlayer()
})
afterAll(async () => {
  await player.end()
  players.end()
})

test.each(EVENINGS)(
  'guests pay what their receipts say, and drawers hold what their shifts expect (%i)',
  async (seed) => {
    const evening = await player.play(seed)
    for (const event of evening.coverage) coverage.add(event)
    expect(evening.faults).toEqual([])
  },
)

test('guests pay what their receipts say with a third-party server too', async () => {
  const plainPlayer = players.startPlayer(true)
  expect((await plainPlayer.play(2)).faults).toEqual([])
  await plainPlayer.end()
})

test('the simulated evenings include every kind of payment', () => {
  const ways = ['card', 'cash', 'cash back', 'qris', 'terminal', 'tip']
  expect([...coverage]).toEqual(expect.arrayContaining([...ways, 'divided by equal', 'divided by items', 'struck off']))
})
