/** Node has it; its types leave it to those of the browser. */
declare namespace WebAssembly {
  type Module = object
  interface Instance {
    readonly exports: object
  }
  function compile(bytes: Uint8Array): Promise<Module>
  function instantiate(module: Module, imports?: object): Promise<Instance>
}
