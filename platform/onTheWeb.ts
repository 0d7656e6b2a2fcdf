import { lookup } from 'node:dns/promises'
import { BlockList, isIP } from 'node:net'
import { networkInterfaces } from 'node:os'

/** Networks that are nobody's on the web: this computer, private ones, and those that reach many at once. */
const notOnTheWeb: [network: string, prefix: number][] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
  ['::', 127],
  ['64:ff9b::', 96],
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
]

/** Whether a host lies out there: neither this computer nor anything in its network. One without an address doesn't. */
export async function isOnTheWeb(host: string): Promise<boolean> {
  const name = host.replace(/^\[|\]$/g, '')
  const near = nearNetworks()
  const addresses = await lookup(name, { all: true }).catch(() => [])
  return (
    addresses.length > 0 &&
    addresses.every(({ address }) => !near.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4'))
  )
}

function nearNetworks(): BlockList {
  const near = new BlockList()
  const add = (network: string, prefix: number) =>
    near.addSubnet(network, prefix, isIP(network) === 6 ? 'ipv6' : 'ipv4')
  for (const [network, prefix] of notOnTheWeb) add(network, prefix)
  for (const { address, cidr } of Object.values(networkInterfaces()).flatMap(all => all ?? []))
    add(address, Number(cidr?.split('/')[1] ?? (isIP(address) === 6 ? 128 : 32)))
  return near
}
