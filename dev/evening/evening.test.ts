import { afterAll, beforeAll, expect, test } from 'vitest'
import { createPlayer, type Player } from './player.ts'

/** So few seeds whose evenings meet all that is named below. */
const EVENINGS = [1, 2]

let played: Awaited<ReturnType<typeof createPlayer>>
let player: Player
const met = new Set<string>()
beforeAll(async () => {
  played = await createPlayer()
  player = played.thread()
})
afterAll(async () => {
  await player.end()
  played.end()
})

test.each(EVENINGS)(
  'guests pay what their receipts say, and drawers hold what their shifts expect (%i)',
  async (seed) => {
    const evening = await player.play(seed)
    for (const what of evening.met) met.add(what)
    expect(evening.faults).toEqual([])
  },
)

test('so they do at a shop server that somebody else wrote, which refuses what only ours knows', async () => {
  const there = played.thread(true)
  expect((await there.play(2)).faults).toEqual([])
  await there.end()
})

test('those evenings met whatever guests do about money', () => {
  const ways = ['card', 'cash', 'cash back', 'qris', 'terminal', 'tip']
  expect([...met]).toEqual(expect.arrayContaining([...ways, 'divided by equal', 'divided by items', 'struck off']))
})
