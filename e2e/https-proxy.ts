import { request } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'

/** A proxy that serves a shop by HTTPS, under another name. */

/** Made for this story. No real browser trusts it. */
const CERTIFICATE = {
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
  let ownStatus = 0
  const server = createServer(CERTIFICATE, (incoming, outgoing) => {
    if (ownStatus) return void outgoing.writeHead(ownStatus, { 'content-type': 'text/html' }).end('<h1>Welcome</h1>')
    const headers = { ...incoming.headers, 'x-forwarded-for': incoming.socket.remoteAddress }
    const forwarded = request(new URL(incoming.url ?? '', shop), { method: incoming.method, headers }, (response) => {
      outgoing.writeHead(response.statusCode ?? 502, response.headers)
      response.pipe(outgoing)
    })
    forwarded.on('error', () => outgoing.destroy())
    outgoing.on('close', () => forwarded.destroy())
    incoming.pipe(forwarded)
  })
  await new Promise<void>((resolve) => server.listen(0, 'localhost', resolve))
  const url = `https://kasir.localhost:${(server.address() as AddressInfo).port}/`
  return {
    url,
    setTarget(url: string) {
      shop = url
      ownStatus = 0
    },
    /** Answers instead of the shop, as if that were down, or like the sign-in page of a hotel's network. */
    answerWith(status: number) {
      ownStatus = status
    },
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
