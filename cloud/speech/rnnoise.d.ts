declare module '@echogarden/rnnoise-wasm' {
  interface Rnnoise {
    HEAPF32: Float32Array
    _malloc(bytes: number): number
    _rnnoise_create(model: number): number
    _rnnoise_destroy(state: number): void
    /** Cleans a frame of 480 samples and answers how likely it holds a voice. */
    _rnnoise_process_frame(state: number, output: number, input: number): number
  }
  export default function createRnnoise(): Promise<Rnnoise>
}
