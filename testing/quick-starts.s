# Node copies the memory map of its own process whenever it starts a program, and the processor spends more on
# that than most tests do on their work. The C library's `fork` is replaced for it by a `vfork`, after which
# both share the memory until the program runs.

    .globl fork
    .type fork, @function
fork:
    # Others than Node go on in the copy.
    cmpq $0, uv_spawn@GOTPCREL(%rip)
    je copy
wait:
    movl $1, %eax
    xchgl %eax, is_starting(%rip)
    testl %eax, %eax
    jz start
    movl $24, %eax              # sched_yield
    syscall
    jmp wait
start:
    # The new process uses the same stack: it would write over the address to return to.
    popq %rdx
    # It also sets the program's environment, in the memory of both.
    movq environ@GOTPCREL(%rip), %r9
    movq (%r9), %r8
    movl $58, %eax              # vfork
    syscall
    pushq %rdx
    testl %eax, %eax
    jz done
    movq %r8, (%r9)
    movl $0, is_starting(%rip)
    js copy                     # it tells why none could start
done:
    ret
copy:
    jmp *__fork@GOTPCREL(%rip)

# The programs that are started find no trace of this.
forget:
    leaq preload(%rip), %rdi
    jmp *unsetenv@GOTPCREL(%rip)

    .weak uv_spawn
    .section .rodata
preload:
    .asciz "LD_PRELOAD"
    .section .init_array, "aw"
    .quad forget
    .bss
    .balign 4
is_starting:
    .zero 4
    .section .note.GNU-stack, "", @progbits
