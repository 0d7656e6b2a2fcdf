interface Validator {
  (data: unknown): unknown
  errors?: unknown
}
interface Compiler {
  compile(schema: unknown): Validator
}

/** Compiles what a route asks of its input when the first request comes: all routes at once hold up the start. */
export function compileOnFirstUse(compiler: Compiler): void {
  const compile = compiler.compile.bind(compiler)
  compiler.compile = schema => {
    let compiled: Validator | undefined
    const validate: Validator = data => {
      compiled ??= compile(schema)
      const answer = compiled(data)
      validate.errors = compiled.errors
      return answer
    }
    return validate
  }
}
