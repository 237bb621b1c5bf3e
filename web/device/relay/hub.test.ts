/*
 * Runs the hub against a store in memory and a fixed clock, with one connection whose outgoing
 * messages are recorded. Each case opens a fresh hub from a given log, then plays the part of a
 * till by passing messages in. The checks read the last recorded message, the hub's status or the
 * pruned positions.
 */
import { expect, test } from 'vitest'
import { helloText } from '../../../shared/wire/relay-texts.ts'
import { createRelayHub, type LoggedEntry } from './hub.ts'
import { createIdentity, type RelayMessage } from './protocol.ts'

const NOW = Date.parse('2026-03-02T04:00:00.000Z')
const entry = (lseq: number, at = NOW) =>
  ({ lseq, id: `c${lseq}`, from: 'bar', at: new Date(at).toISOString(), atMs: at, cmd: {}, sig: '' }) as LoggedEntry

async function openHub(log: LoggedEntry[], lseq: number) {
  const sent: RelayMessage[] = []
  const pruned: number[] = []
  const { publicKey, sign } = await createIdentity()
  const hub = createRelayHub({
    deviceId: 'bar',
    storeId: 'main',
    now: () => NOW,
    validate: () => undefined,
    roster: () => ({ storeId: 'main', key: { id: 1, value: '' }, devices: [{ deviceId: 'floor', publicKey }] }),
    store: {
      load: async () => ({ epoch: 'e1', lseq, log }),
      append: async () => undefined,
      reset: async () => undefined,
      prune: async (from) => void pruned.push(from),
    },
    send: (_, message) => sent.push(message),
  })
  await hub.load()
  hub.connect('1')
  const greet = async (more: object) => {
    // The first message sent is the challenge, whose nonce the hello has to sign. Fields in `more`
    // replace those sent, not what was signed.
    const sig = await sign(helloText(sent[0]?.nonce, 'floor', 'e1'))
    return hub.message('1', { t: 'hello', deviceId: 'floor', sig, epoch: 'e1', lastLseq: 0, ...more })
  }
  return { hub, sent, pruned, greet }
}

test('a device that reconnects to the hub gets the commands that it missed, or RELAY_GAP', async () => {
  // The log begins at 5, so 4 is the earliest position without a loss. The hub treats 11, -1 and
  // '4' as 0, which is before the log too.
  const log = [5, 6, 7, 8, 9, 10].map((lseq) => entry(lseq))
  const cases = [
    [4, [5, 6, 7, 8, 9, 10]],
    [10, []],
    [3, 'RELAY_GAP'],
    [11, 'RELAY_GAP'],
    [-1, 'RELAY_GAP'],
    ['4', 'RELAY_GAP'],
  ] as const
  for (const [lseq, expected] of cases) {
    const { hub, sent, greet } = await openHub(log, 10)
    await greet({ lastLseq: 10 })
    await hub.message('1', { t: 'since', lseq })
    const { list, code } = sent.at(-1) as { list?: LoggedEntry[]; code?: string } & RelayMessage
    expect(code ?? list?.map((row) => row.lseq), String(lseq)).toEqual(expected)
  }
})

test('the hub deletes commands after a day, and refuses devices without a valid hello', async () => {
  // Entry 1 is a millisecond older than a day, so loading already drops it.
  const { hub, sent, pruned, greet } = await openHub([entry(1, NOW - 86_400_001), entry(2)], 2)
  expect([hub.status().oldest, pruned]).toEqual([2, [2]])
  await hub.message('1', { t: 'submit', cmd: {} })
  expect(sent.at(-1)).toMatchObject({ t: 'refuse', message: 'hello first' })
  // The roster has no key for this till, so its connection is forgotten.
  expect(await greet({ deviceId: 'garden' })).toEqual({ close: true })
  expect(hub.peers()).toEqual([])
})
