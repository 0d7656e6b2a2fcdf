import { execFile } from 'node:child_process'
import { mkdir, readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { replaceFile } from './replaceFile'

const run = promisify(execFile)

/** What starts this copy: the program, and its script when that is a file of its own. */
export function launchCommand(argv: readonly string[] = process.argv): string[] {
  const [program = process.execPath, script] = argv
  return script && script !== program ? [program, script] : [program]
}

/**
 * Has the system hand `tovumallo:` links and project files to this copy, for this person only. On macOS the
 * application's bundle says so itself.
 */
export async function registerWithSystem(command: readonly string[]): Promise<void> {
  if (process.platform === 'linux' && (await registerOnLinux(command, linuxData()))) {
    await tell('xdg-mime', 'default', 'tovu-mallo.desktop', projectType)
    await tell('xdg-mime', 'default', 'tovu-mallo-links.desktop', 'x-scheme-handler/tovumallo')
  }
  if (process.platform === 'win32') {
    for (const entry of windowsEntries(command))
      await run('reg', ['add', ...entry, '/f'], { windowsHide: true })
  }
}

const linuxData = () => process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')

const projectType = 'application/x-tovu-mallo-project'

/** Desktops that lack one of these programs find out by themselves, only later. */
const tell = (program: string, ...args: string[]) => run(program, args).catch(() => {})

/**
 * Whether anything is new. Links and files are two entries, since an entry that takes links is given files as
 * addresses too.
 */
export async function registerOnLinux(command: readonly string[], dataFolder: string): Promise<boolean> {
  const applications = join(dataFolder, 'applications')
  const entry = (wants: string, more: string[]) =>
    [
      ...[
        '[Desktop Entry]',
        'Type=Application',
        'Name=Tovu-Mallo',
        'Categories=AudioVideo;AudioVideoEditing;',
      ],
      `Exec=${command.map(quotedForEntry).join(' ')} ${wants}`,
      ...more,
      '',
    ].join('\n')
  const files = {
    [join(applications, 'tovu-mallo.desktop')]: entry('%F', [`MimeType=${projectType};`]),
    [join(applications, 'tovu-mallo-links.desktop')]: entry('%u', [
      'MimeType=x-scheme-handler/tovumallo;',
      'NoDisplay=true',
    ]),
    [join(dataFolder, 'mime', 'packages', 'tovu-mallo.xml')]: `<?xml version="1.0" encoding="UTF-8"?>
<mime-info xmlns="http://www.freedesktop.org/standards/shared-mime-info">
  <mime-type type="${projectType}">
    <comment>Tovu-Mallo project</comment>
    <glob pattern="*.tmvx"/>
    <glob pattern="*.tvpx"/>
  </mime-type>
</mime-info>
`,
  }
  const written = await Promise.all(Object.entries(files).map(([path, text]) => writeChanged(path, text)))
  if (!written.includes(true)) return false
  await tell('update-mime-database', join(dataFolder, 'mime'))
  await tell('update-desktop-database', applications)
  return true
}

/** Whether the file had to be written. */
async function writeChanged(path: string, text: string): Promise<boolean> {
  if ((await readFile(path, 'utf8').catch(() => '')) === text) return false
  await mkdir(dirname(path), { recursive: true })
  await replaceFile(path, text)
  return true
}

/** The value is unescaped twice: as a text, and as a command line. */
const quotedForEntry = (word: string) =>
  `"${word
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`

/** The arguments that `reg add` takes for each value. */
export function windowsEntries(command: readonly string[]): string[][] {
  const classes = 'HKCU\\Software\\Classes'
  const open = [...command, '%1'].map(word => `"${word}"`).join(' ')
  const value = (key: string, text: string) => [`${classes}\\${key}`, '/ve', '/d', text]
  return [
    value('tovumallo', 'URL:Tovu-Mallo'),
    [`${classes}\\tovumallo`, '/v', 'URL Protocol', '/d', ''],
    value('tovumallo\\shell\\open\\command', open),
    value('TovuMallo.Project', 'Tovu-Mallo project'),
    value('TovuMallo.Project\\shell\\open\\command', open),
    value('.tmvx', 'TovuMallo.Project'),
    value('.tvpx', 'TovuMallo.Project'),
  ]
}
