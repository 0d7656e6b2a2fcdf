import { spawn } from 'node:child_process'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'

/** Opens a web address in the user's own browser. Any other address is ignored. */
export function openExternal(address: string): void {
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) return
  const { href } = new URL(address) // spells out what a command line could misread
  if (process.platform === 'darwin') void run('open', [href])
  else if (process.platform === 'win32') void run('rundll32', ['url.dll,FileProtocolHandler', href])
  else void run('xdg-open', [href])
}

/** Shows a file in the file browser, marked if that program can do so. */
export async function revealInFolder(path: string): Promise<void> {
  if (process.platform === 'darwin') return void (await run('open', ['-R', path]))
  if (process.platform === 'win32') return void (await run('explorer.exe', ['/select,', path]))
  const marked = await run('gdbus', [
    ...['call', '--session', '--timeout', '3', '--dest', 'org.freedesktop.FileManager1'],
    ...[
      '--object-path',
      '/org/freedesktop/FileManager1',
      '--method',
      'org.freedesktop.FileManager1.ShowItems',
    ],
    ...[`['${pathToFileURL(path).href.replaceAll("'", '%27')}']`, ''],
  ])
  if (!marked) await run('xdg-open', [dirname(path)])
}

/** Never through a command line. The program may outlive us; true when it ended well. */
function run(program: string, args: string[]): Promise<boolean> {
  return new Promise(resolve => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true })
    child.on('error', () => resolve(false)).on('exit', code => resolve(code === 0))
    child.unref()
  })
}
