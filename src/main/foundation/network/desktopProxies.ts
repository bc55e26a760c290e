/*
 * Reads the proxy settings of macOS, Windows, KDE or GNOME and brings them into one shape.
 * `readDesktopProxies` picks the source by platform and desktop, fetches its text from a system
 * tool or a settings file, and gives it to the parser for that format. The parsers work on text
 * alone and touch neither the system nor each other's state. A setup by script is reported only as
 * a mode; the script's address is not passed on.
 */
import { execFile } from 'node:child_process'
import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'

/** What a desktop's settings say about proxies. Each proxy is "host:port", with its login in front where it has one. */
export interface DesktopProxies {
  /**
   * 'manual' doesn't promise a server: on macOS it is also the answer when no proxy is switched
   * on, and then all three are undefined.
   */
  readonly mode: 'none' | 'manual' | 'script'
  readonly http?: string | undefined
  readonly https?: string | undefined
  readonly socks?: string | undefined
  /** Names, "*.name", addresses and networks like "10.0.0.0/8" that are reached without a proxy. */
  readonly ignored?: readonly string[]
}

const NONE: DesktopProxies = { mode: 'none' }
const GNOME_SCHEMA = 'org.gnome.system.proxy'
const WINDOWS_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'

/** Throws where the system has settings that can't be read. */
export async function readDesktopProxies(): Promise<DesktopProxies> {
  if (process.platform === 'darwin') return parseMacProxies(await output('/usr/sbin/scutil', '--proxy'))
  if (process.platform === 'win32') {
    const reg = path.win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe')
    return parseWindowsProxies(await output(reg, 'query', WINDOWS_KEY))
  }
  // The variable can hold several names, as in "ubuntu:KDE", so KDE is looked for as a whole word.
  if (/\bKDE\b/.test(process.env.XDG_CURRENT_DESKTOP ?? '')) {
    const folder = process.env.XDG_CONFIG_HOME || path.join(os.homedir(), '.config')
    const text = await fs.readFile(path.join(folder, 'kioslaverc'), 'utf8').catch(() => '') // nothing was ever chosen
    return parseKdeProxies(text)
  }
  // A desktop without these settings names no proxy.
  return parseGnomeProxies(await output('gsettings', 'list-recursively', GNOME_SCHEMA).catch(() => ''))
}

export function parseGnomeProxies(text: string): DesktopProxies {
  // "org.gnome.system.proxy.http host 'p.test'" gives the key "http host". Lines of the schema
  // itself, such as "org.gnome.system.proxy mode 'manual'", have no group, so their keys begin
  // with a space: " mode".
  const line = new RegExp(`^${GNOME_SCHEMA.replaceAll('.', '\\.')}\\.?(\\w*) ([\\w-]+) (.*)$`, 'gm')
  const values = new Map(
    Array.from(text.matchAll(line), ([, group = '', key = '', value = '']) => [`${group} ${key}`, value]),
  )
  const word = (key: string) => values.get(key)?.match(/^'(.*)'$/)?.[1] ?? ''
  const server = (group: string) => address(word(`${group} host`), values.get(`${group} port`))
  // Encoded, because a "@" or ":" in the name or password would otherwise be read as a separator:
  // user "a@b" with password "c:d" becomes "a%40b:c%3Ad@". Only the HTTP and HTTPS servers get it.
  const login =
    values.get('http use-authentication') === 'true'
      ? `${encodeURIComponent(word('http authentication-user'))}:${encodeURIComponent(word('http authentication-password'))}@`
      : ''
  // A missing server stays undefined and doesn't turn into a login without a host.
  const withLogin = (proxy: string | undefined) => proxy && login + proxy
  return {
    mode: word(' mode') === 'auto' ? 'script' : word(' mode') === 'manual' ? 'manual' : 'none',
    http: withLogin(server('http')),
    https: withLogin(server('https')),
    socks: server('socks'),
    ignored: Array.from((values.get(' ignore-hosts') ?? '').matchAll(/'([^']*)'/g), ([, entry = '']) => entry),
  }
}

export function parseKdeProxies(text: string): DesktopProxies {
  const section = text.split(/^\[/m).find((part) => part.startsWith('Proxy Settings]')) ?? ''
  // A suffix in brackets after a key is dropped, so "NoProxyFor[$e]=a.test" is found under
  // "NoProxyFor".
  const values = new Map(
    Array.from(section.matchAll(/^(\w+)(?:\[[^\]\n]*\])?=(.*)$/gm), ([, key = '', value = '']) => [key, value]),
  )
  // "http://host 8080", since its settings keep the port apart.
  const server = (key: string) => {
    const [, host, port] = values.get(key)?.match(/^(?:\w+:\/\/)?(.+?)[ :](\d+)\/?$/) ?? []
    return address(host, port)
  }
  const type = values.get('ProxyType')
  if (type === '2' || type === '3') return { mode: 'script' }
  // Also the way out for a missing or empty file, where no type is found.
  if (type !== '1') return NONE
  return {
    mode: 'manual',
    http: server('httpProxy'),
    https: server('httpsProxy'),
    socks: server('socksProxy'),
    ignored: list(values.get('NoProxyFor'), /[,\s]+/),
  }
}

export function parseMacProxies(text: string): DesktopProxies {
  const value = (key: string) => text.match(new RegExp(`^[ \\t]*${key} : (.*)$`, 'm'))?.[1]?.trim()
  const isOn = (key: string) => value(`${key}Enable`) === '1'
  const server = (key: string) => (isOn(key) ? address(value(`${key}Proxy`), value(`${key}Port`)) : undefined)
  if (isOn('ProxyAutoConfig') || isOn('ProxyAutoDiscovery')) return { mode: 'script' }
  // The exceptions are printed as a numbered array, "0 : *.local", so lines with a bare number as
  // their key are taken.
  const ignored = Array.from(text.matchAll(/^[ \t]*\d+ : (.*)$/gm), ([, entry = '']) => entry.trim())
  return {
    mode: 'manual',
    http: server('HTTP'),
    https: server('HTTPS'),
    socks: server('SOCKS'),
    ignored: value('ExcludeSimpleHostnames') === '1' ? [...ignored, '<local>'] : ignored,
  }
}

export function parseWindowsProxies(text: string): DesktopProxies {
  const value = (key: string) =>
    text.match(new RegExp(`^[ \\t]*${key}[ \\t]+REG_\\w+[ \\t]+(.*)$`, 'm'))?.[1]?.trim() ?? ''
  // A script wins over a server that is entered beside it, even when that one is enabled.
  if (value('AutoConfigURL')) return { mode: 'script' }
  // The registry tool prints "0x1" or "0x0", which `Number` understands; a missing value is '' and
  // becomes 0.
  if (!Number(value('ProxyEnable'))) return NONE
  // One for all, or "http=host:80;https=host:443;socks=host:1080".
  const servers = list(value('ProxyServer'), ';')
  // An entry for the kind comes first, then one without "=", which serves HTTP and HTTPS but not
  // SOCKS. "p.test:8080" answers for both, while "http=a:80" alone leaves HTTPS without a proxy.
  const server = (kind: string) => {
    const found = servers.find((one) => one.startsWith(`${kind}=`))?.slice(kind.length + 1)
    return (found ?? (kind === 'socks' ? undefined : servers.find((one) => !one.includes('='))))?.replace(
      /^\w+:\/\//,
      '',
    )
  }
  return {
    mode: 'manual',
    http: server('http'),
    https: server('https'),
    socks: server('socks'),
    ignored: list(value('ProxyOverride'), ';'),
  }
}

/**
 * Port 0 counts as not set, just like a missing or unreadable one, and so does an empty host.
 */
const address = (host: string | undefined, port: string | undefined) =>
  host && Number(port) ? `${host}:${Number(port)}` : undefined

/**
 * Splitting an empty text gives one empty entry, which the filter removes.
 */
const list = (text: string | undefined, separator: string | RegExp) => (text ?? '').split(separator).filter(Boolean)

/**
 * Rejects when the program is missing, fails or takes longer than 2.5 seconds. Only the GNOME call
 * catches that; on macOS and Windows it reaches the caller.
 */
async function output(program: string, ...args: string[]): Promise<string> {
  return (await promisify(execFile)(program, args, { timeout: 2500, windowsHide: true })).stdout
}
