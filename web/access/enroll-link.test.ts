/*
 * Checks which scanned or typed texts `parseEnrollLink` turns into a server address and a code.
 */
import { expect, test } from 'vitest'
import { parseEnrollLink } from './enroll-link.ts'

const CODE = 'K7MRT4XWPD'

// The first row has no link, so `apiUrl` is null. The null rows fail on path, protocol and format
// in turn.
test.each([
  ['k7mrt-4xwpd', { apiUrl: null, code: CODE }],
  [`https://shop.test/bali/enroll/#code=${CODE}`, { apiUrl: 'https://shop.test/bali', code: CODE }],
  [`http://192.168.1.4:8080/enroll#${CODE}`, { apiUrl: 'http://192.168.1.4:8080', code: CODE }],
  [`https://shop.test/other#${CODE}`, null],
  [`javascript:/enroll#${CODE}`, null],
  ['8991234567890', null],
])('parseEnrollLink accepts setup codes and links, and returns null for other text: %s', (text, link) => {
  expect(parseEnrollLink(text)).toEqual(link)
})
