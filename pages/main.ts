import { mount } from "svelte";
import Test from "./Test.svelte";

mount(Test, { target: document.body, props: { name: "hello" } });
