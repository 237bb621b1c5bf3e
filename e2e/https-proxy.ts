import { request } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'

/** An ordinary proxy that brings HTTPS to a shop, under a name of its own. */

/** Made for this story: no browser of anybody trusts it. */
const PAIR = {
  key: `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgvpnvl/pSJIgpzLhf
mQT/KB3GpHJbb5QoaP1G4ZKH5hyhRANCAATtE+MSihMDiY5i56KLPTfMTkibE8dt
Kdr6uYNfEgEa8kfSap2eO4gnPD+fpmfxs1Wkhu4lAEincyzTn1FkNU65
-----END PRIVATE KEY-----`,
  cert: `-----BEGIN CERTIFICATE-----
MIIBijCCATGgAwIBAgIUfNuTJi14AERD3qGL/2W6oa7YL98wCgYIKoZIzj0EAwIw
GjEYMBYGA1UEAwwPa2FzaXIubG9jYWxob3N0MCAXDTI2MTIyNTE5MDcwMloYDzIx
MjYxMjAxMTkwNzAyWjAaMRgwFgYDVQQDDA9rYXNpci5sb2NhbGhvc3QwWTATBgcq
hkjOPQIBBggqhkjOPQMBBwNCAATtE+MSihMDiY5i56KLPTfMTkibE8dtKdr6uYNf
EgEa8kfSap2eO4gnPD+fpmfxs1Wkhu4lAEincyzTn1FkNU65o1MwUTAdBgNVHQ4E
FgQUfMB4iFEb0aa+MX0sZ7HJRyN0D+QwHwYDVR0jBBgwFoAUfMB4iFEb0aa+MX0s
Z7HJRyN0D+QwDwYDVR0TAQH/BAUwAwEB/zAKBggqhkjOPQQDAgNHADBEAiBUU1ya
ejCi4ALOMI+rnmyqu3Ty8PBovPY7AEDsTv5xWgIgXS53SCILdL24kPNLZjuZG74k
ELPWeEHLPN9x++TsmEM=
-----END CERTIFICATE-----`,
}

export async function openProxy() {
  let shop = ''
  let inItsPlace = 0
  const server = createServer(PAIR, (asked, answer) => {
    if (inItsPlace) return void answer.writeHead(inItsPlace, { 'content-type': 'text/html' }).end('<h1>Welcome</h1>')
    const headers = { ...asked.headers, 'x-forwarded-for': asked.socket.remoteAddress }
    const onward = request(new URL(asked.url ?? '', shop), { method: asked.method, headers }, (found) => {
      answer.writeHead(found.statusCode ?? 502, found.headers)
      found.pipe(answer)
    })
    onward.on('error', () => answer.destroy())
    answer.on('close', () => onward.destroy())
    asked.pipe(onward)
  })
  await new Promise<void>((resolve) => server.listen(0, 'localhost', resolve))
  const url = `https://kasir.localhost:${(server.address() as AddressInfo).port}/`
  return {
    url,
    leadTo(home: string) {
      shop = home
      inItsPlace = 0
    },
    /** It says something itself: that the shop is down, or who wants to use the hotel's network. */
    answerWith(status: number) {
      inItsPlace = status
    },
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
