// node scripts/release.mjs [--version 1.2.3] [--beta] [--archive]: the app with all that it needs, as others install it.
// On Linux it becomes a Debian package, elsewhere and with --archive a folder to unpack. Beside the package lies the
// manifest by which installed apps find it: a server with the content of dist/release is all that updates need.
import crypto from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { parseArgs } from 'node:util'
import { build, fail, installPackages, requireNode } from './lib/prepare.mjs'
import { root, run } from './lib/run.mjs'

const { values: options } = parseArgs({
  options: {
    version: { type: 'string' },
    beta: { type: 'boolean', default: false },
    archive: { type: 'boolean', default: false },
    /** Of the package, from 0 to 9. */
    compression: { type: 'string', default: '6' },
    out: { type: 'string', default: path.join(root, 'dist/release') },
  },
})
const { name, description, version: ownVersion } = readJson('package.json')
const version = options.version ?? ownVersion
if (!/^\d+\.\d+\.\d+(-[0-9A-Za-z.-]+)?$/.test(version))
  fail(`${version} is no version: it looks like 1.2.3 or 1.2.3-beta.1.`)
if (process.config.variables.node_shared) {
  fail('This Node needs libraries that other computers lack: make the release with one from nodejs.org.')
}
requireNode()
await installPackages()
await build()

const { platform, arch } = process
const isWindows = platform === 'win32'
const key = `${platform}-${arch}`
const out = path.resolve(options.out)
/** Laid out as it will be installed. */
const work = path.join(out, `.${key}`)
const home = path.join(work, 'opt', name)
const release = path.join(home, 'releases', version)
fs.rmSync(work, { recursive: true, force: true })
fs.mkdirSync(release, { recursive: true })

copyApp()
writeStartFile()
if (!isWindows) fs.symlinkSync(`releases/${version}`, path.join(home, 'current'))
const file = platform === 'linux' && !options.archive ? await packForDebian() : await packForUser()
writeManifest(file)
fs.rmSync(work, { recursive: true, force: true })
process.stdout.write(`${path.join(out, file)}\n`)

function copyApp() {
  const copy = (place, filter) =>
    fs.cpSync(path.join(root, place), path.join(release, place), {
      ...{ recursive: true, mode: fs.constants.COPYFILE_FICLONE },
      ...(filter && { filter }),
    })
  const earlier = new Set(readJson('dist/.earlier.json').map((file) => path.join(root, file)))
  const isOfThisBuild = (file) => !earlier.has(file)
  for (const part of ['bridge', 'main', 'migrations', 'onHosts', 'pages', 'tools', 'workers']) {
    copy(`dist/${part}`, isOfThisBuild)
  }
  for (const place of ['resources', 'scripts/open.mjs', 'scripts/lib/prepare.mjs', 'scripts/lib/run.mjs']) copy(place)
  for (const place of productionPackages()) copy(place, isUsed)
  // The command for terminals finds the release's own Node, since the user may have none.
  const command = path.join(release, 'scripts/open.mjs')
  const own = '":" //# ; exec "$(dirname "$(readlink -f "$0")")/../node" "$0" "$@"'
  fs.writeFileSync(command, fs.readFileSync(command, 'utf8').replace(/^#!.*/, `#!/bin/sh\n${own}`))
  // Here is nothing to install or to build before the app starts.
  fs.writeFileSync(path.join(release, 'scripts/start.mjs'), "import '../dist/main/start.js'\n")
  const about = { name, version, description, private: true, type: 'module' }
  fs.writeFileSync(path.join(release, 'package.json'), `${JSON.stringify(about, null, 2)}\n`)
  fs.copyFileSync(process.execPath, path.join(release, isWindows ? 'node.exe' : 'node'))
}

/** A third of all files only tells developers about the others. The compiler reads its own. */
function isUsed(file) {
  if (/[\\/]typescript[\\/]|[\\/]@typescript[\\/]|licen[cs]e|notice/i.test(file)) return true
  return !/\.(?:d\.[cm]?ts|map|md|markdown)$/.test(file)
}

/** As the lock file has them. Those for other systems were never installed, and those of the project are in the build. */
function productionPackages() {
  const all = Object.entries(readJson('package-lock.json').packages)
  const isNeeded = ([place, about]) =>
    place.includes('node_modules/') && !about.dev && !about.devOptional && !about.link
  const needed = all
    .filter((entry) => isNeeded(entry) && fs.existsSync(path.join(root, entry[0])))
    .map(([place]) => place)
  const outer = new Set(needed)
  // What lies within another package comes with it.
  return needed.filter((place) => !outer.has(place.slice(0, place.lastIndexOf('/node_modules/'))))
}

function writeStartFile() {
  if (isWindows) return writeForWindows()
  const lines = [
    '#!/bin/sh',
    'here=$(dirname "$(readlink -f "$0")")',
    'exec "$here/node" "$here/dist/main/start.js" "$@"',
  ]
  fs.writeFileSync(path.join(release, 'Marnu'), `${lines.join('\n')}\n`, { mode: 0o755 })
}

/** An archive holds no links between folders there: the outer start file makes them, and mends what an update has left half. */
function writeForWindows() {
  const current = '"%~dp0current"'
  const lines = [
    `@if not exist ${current} if exist "%~dp0previous" ren "%~dp0previous" current`,
    `@if not exist ${current} mklink /J ${current} "%~dp0releases\\${version}" >nul`,
    '@"%~dp0current\\Marnu.cmd" %*',
  ]
  fs.writeFileSync(path.join(home, 'Marnu.cmd'), `${lines.join('\r\n')}\r\n`)
  fs.writeFileSync(path.join(release, 'Marnu.cmd'), '@"%~dp0node.exe" "%~dp0dist\\main\\start.js" %*\r\n')
  // What the updater needs and a fresh Windows may lack.
  const folder = path.join(release, 'resources/windowsUpdater')
  fs.mkdirSync(folder)
  const files = ['vcruntime140.dll', 'vcruntime140_1.dll', 'msvcp140.dll'].map((name) => {
    const bytes = fs.readFileSync(path.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', name))
    fs.writeFileSync(path.join(folder, name), bytes)
    return { name, size: bytes.length, sha256: crypto.createHash('sha256').update(bytes).digest('hex') }
  })
  fs.writeFileSync(path.join(folder, 'files.json'), JSON.stringify(files))
}

async function packForDebian() {
  const architecture = { x64: 'amd64', arm64: 'arm64' }[arch] ?? arch
  const link = path.join(work, 'usr/bin', name)
  fs.mkdirSync(path.dirname(link), { recursive: true })
  fs.symlinkSync(`/opt/${name}/current/scripts/open.mjs`, link)
  write('usr/share/applications/marnu.desktop', [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Marnu',
    `Comment=${description}`,
    `Exec=/opt/${name}/current/Marnu %U`,
    `Icon=/opt/${name}/current/resources/icon.png`,
    'Categories=Development;',
    'StartupWMClass=Marnu',
  ])
  write('DEBIAN/control', [
    `Package: ${name}`,
    // A "~" sorts before the version itself, as a "-" does elsewhere.
    `Version: ${version.replace('-', '~')}`,
    `Architecture: ${architecture}`,
    'Maintainer: Marnu <marnu@localhost>',
    'Section: devel',
    'Priority: optional',
    'Depends: libc6, libstdc++6',
    'Recommends: chromium | google-chrome-stable | microsoft-edge-stable, pkexec | policykit-1',
    `Description: ${description}`,
  ])
  const file = `${name}_${version}_${architecture}.deb`
  const how = ['--root-owner-group', '-Zgzip', `-z${options.compression}`]
  await must('dpkg-deb', [...how, '--build', work, path.join(out, file)])
  return file
}

/** Whoever unpacks it in their home has it installed, and can update it without an administrator. */
async function packForUser() {
  const region = process.env.MARNU_REGION === 'cn' ? 'cn' : 'global'
  fs.writeFileSync(path.join(home, '.marnu-user-install'), `marnu-user-install-v1:${region}\n`)
  const file = `${name}-${version}-${key}.tar.gz`
  await must('tar', ['-czf', path.join(out, file), '-C', path.dirname(home), name])
  return file
}

function writeManifest(file) {
  // An archive for Linux is a first installation. What is installed takes its updates from the Debian package.
  if (platform === 'linux' && options.archive) return
  const bytes = fs.readFileSync(path.join(out, file))
  const sha256 = crypto.createHash('sha256').update(bytes).digest('hex')
  const manifest = { app: { version, installer: { file, sha256, size: bytes.length } } }
  const target = path.join(out, `manifest-${key}${options.beta ? '-beta' : ''}.json`)
  fs.writeFileSync(target, `${JSON.stringify(manifest, null, 2)}\n`)
}

function write(place, lines) {
  const target = path.join(work, place)
  fs.mkdirSync(path.dirname(target), { recursive: true })
  fs.writeFileSync(target, `${lines.join('\n')}\n`)
}

async function must(program, args) {
  const { code, output } = await run(program, args)
  if (code !== 0) fail(`${output.trimEnd()}\n${program} could not pack the release.`)
}

function readJson(place) {
  return JSON.parse(fs.readFileSync(path.join(root, place), 'utf8'))
}
