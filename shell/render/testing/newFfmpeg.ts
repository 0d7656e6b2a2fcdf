import { chmod, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ffmpeg } from './media'

/** What FFmpeg has given up up to version 9, of all that programs like ours may use. */
const removed = [
  ...[
    'filter_complex_script',
    'filter_script',
    'vsync',
    'map_channel',
    'async',
    'vol',
    'top',
    'psnr',
    'qphist',
  ],
  ...['vstats', 'absf', 'vbsf', 'sameq', 'deinterlace', 'adrift_threshold', 'hwaccel_lax_profile_check'],
]

/** This machine's FFmpeg, which calls itself version 9 and takes its options as that version does. */
export async function newFfmpeg(folder: string): Promise<string> {
  const program = join(folder, 'ffmpeg-9')
  await writeFile(
    program,
    `#!/bin/bash
if [ "$*" = "-hide_banner -nostdin -version" ]; then
  echo "ffmpeg version 9.0-full_build Copyright"
  echo "libavfilter    12.  0.100 / 12.  0.100"
  exit
fi
given=()
while (($#)); do
  case "$1" in
    ${removed.map(name => `-${name}`).join('|')})
      echo "Unrecognized option '\${1#-}'." >&2
      echo "Error splitting the argument list: Option not found" >&2
      exit 8 ;;
    -/filter_complex) given+=(-filter_complex "$(cat "$2")") && shift ;;
    *) given+=("$1") ;;
  esac
  shift
done
exec '${ffmpeg}' "\${given[@]}"
`,
  )
  await chmod(program, 0o755)
  return program
}
