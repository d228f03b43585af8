;; The same for the end of a process.
(module
  (func (export "proc_exit") (param i32) unreachable)
)
