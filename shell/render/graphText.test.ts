/*
 * Checks `safeGraph` from both sides with tables of filter graphs. Graphs that merely compute must
 * come back, while those that would reach a file other than a plan's table must throw.
 */
import { describe, expect, test } from 'vitest'
import { safeGraph } from './graphText'

describe('a filter graph', () => {
  // The answer must equal the input exactly, so a placeholder such as `{{lut:g0-1}}` comes back
  // still unfilled, and quotes and blanks stay as they were.
  test.each([
    '[0:v]scale=160:90:force_original_aspect_ratio=decrease,pad=160:90:(ow-iw)/2:(oh-ih)/2[v];[v]null[vout]',
    "[0:v]crop='min(iw,ih)':'min(iw,ih)',geq=r='if(gt(X,4),r(X,Y),0)':g=0:b=0[vout]",
    '[0:v]format=rgb24,lut1d=file={{lut:g0-1}}:interp=linear[vout]',
    "[0:a]asendcmd=c='0.0 atempo@sp1 tempo 1.5;0.1 atempo@sp1 tempo 1.6',atempo@sp1=1.0[aout]",
    'anullsrc=r=48000 [a] ; [a] atrim=0:1 [aout]',
  ])('may compute: %s', graph => expect(safeGraph(graph)).toBe(graph))

  // Either kind of refusal counts: a filter that isn't on the list, or a listed one with a file
  // among its options.
  test.each([
    'movie=/etc/passwd[vout]',
    '[0:v]null;movie=/etc/passwd[vout]',
    '[0:v]null,metadata=print:file=/tmp/x[vout]',
    "[0:v]drawtext=text='x':textfile=/etc/passwd[vout]",
    // What looks quoted or escaped to one reader is a filter to another.
    "[0:v]scale='1\\':1,movie=/etc/passwd[vout]",
    '[0:v]scale=1:1\\\\,movie=/etc/passwd[vout]',
    'sws_flags=bicubic;movie=/etc/passwd[vout]',
    '[0:v]lut1d=/etc/passwd[vout]',
    '[0:v]lut1d=interp=linear:file=/etc/passwd[vout]',
    "[0:v]lut1d='fi'le=/etc/passwd[vout]",
    '[0:v]lut1d={{lut:a}}/../../etc/passwd[vout]',
    '[0:a]asendcmd=f=/etc/passwd[aout]',
    '[0:a]asendcmd=x:/etc/passwd[aout]',
    "[0:a]asendcmd=c='0 lut1d file /etc/passwd';[0:v]lut1d={{lut:a}}[vout]",
    '[0:v]scale=/w=/etc/passwd[vout]',
  ])('may not touch files: %s', graph => expect(() => safeGraph(graph)).toThrow(/filter|files/))
})
