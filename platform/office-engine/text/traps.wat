;; Stands in for what HarfBuzz takes from its surroundings and never needs here. Whoever calls it ends the module.
(module
  (func (export "_abort_js") unreachable)
  (func (export "_emscripten_runtime_keepalive_clear") unreachable)
  (func (export "_setitimer_js") (param i32 f64) (result i32) unreachable)
)
