import { execFile } from 'node:child_process'
import { BlockList, isIP } from 'node:net'
import { promisify } from 'node:util'
import { bareHost, isSecure, noProxyMatches, portOf } from './envProxy'

/**
 * Answers which proxy the desktop's settings name for an address, as "PROXY host:port; SOCKS5 host:port; DIRECT".
 * Throws where the settings can't be followed, so that nobody takes the direct connection for the user's choice.
 */
export type SystemProxy = (url: URL) => Promise<string>

const FRESH_MS = 10_000
const SCHEMA = 'org.gnome.system.proxy'

export function createSystemProxy(readSettings: () => Promise<string> = runGsettings): SystemProxy {
  let cached: { readonly settings: Promise<ProxySettings>; readonly until: number } | undefined
  return async (url) => {
    if (!cached || cached.until < Date.now()) {
      cached = { settings: readSettings().then(parseSettings), until: Date.now() + FRESH_MS }
    }
    return decide(await cached.settings, url)
  }
}

async function runGsettings(): Promise<string> {
  if (process.platform !== 'linux') return ''
  try {
    return (await promisify(execFile)('gsettings', ['list-recursively', SCHEMA], { timeout: 2500 })).stdout
  } catch {
    return '' // A desktop without these settings names no proxy.
  }
}

/** Values by "group key", such as "http host"; the general ones have an empty group. */
type ProxySettings = ReadonlyMap<string, string>

function parseSettings(text: string): ProxySettings {
  const line = new RegExp(`^${SCHEMA.replaceAll('.', '\\.')}\\.?(\\w*) ([\\w-]+) (.*)$`, 'gm')
  return new Map(Array.from(text.matchAll(line), ([, group = '', key = '', value = '']) => [`${group} ${key}`, value]))
}

function decide(settings: ProxySettings, url: URL): string {
  const text = (key: string) => settings.get(key)?.match(/^'(.*)'$/)?.[1] ?? ''
  const mode = text(' mode')
  if (mode === 'auto') throw new Error('proxy-script-not-supported')
  if (mode !== 'manual' || isIgnored(settings.get(' ignore-hosts') ?? '', url)) return 'DIRECT'

  const server = (group: string) => {
    const port = Number(settings.get(`${group} port`))
    return text(`${group} host`) && port ? `${text(`${group} host`)}:${port}` : ''
  }
  const login =
    settings.get('http use-authentication') === 'true'
      ? `${encodeURIComponent(text('http authentication-user'))}:${encodeURIComponent(text('http authentication-password'))}@`
      : ''
  const http = server(isSecure(url) ? 'https' : 'http')
  const socks = server('socks')
  return [http && `PROXY ${login}${http}`, socks && `SOCKS5 ${socks}`, 'DIRECT'].filter(Boolean).join('; ')
}

/** The list holds names, "*.name", addresses and networks like "10.0.0.0/8". */
function isIgnored(list: string, url: URL): boolean {
  const host = bareHost(url.hostname)
  const family = isIP(host) === 6 ? 'ipv6' : 'ipv4'
  return Array.from(list.matchAll(/'([^']*)'/g), ([, entry = '']) => entry).some((entry) => {
    const [network = '', bits] = entry.split('/')
    if (bits === undefined) return noProxyMatches(entry.replace(/^\*\./, '.'), host, portOf(url))
    if (!isIP(host) || !isIP(network)) return false
    const networks = new BlockList()
    networks.addSubnet(network, Number(bits), isIP(network) === 6 ? 'ipv6' : 'ipv4')
    return networks.check(host, family)
  })
}
