// What new apps keep in the browser, by the code that they come with.
import { beforeEach, expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { useLocalStorage } from "../../../scaffold/src/hooks/use-local-storage.ts";

// Storage outlives a single test, and the check below that nothing is saved needs it empty.
beforeEach(() => localStorage.clear());

interface Order {
  name: string;
  isPaid?: boolean;
}

function Orders() {
  const [orders, setOrders] = useLocalStorage<Order[]>("orders", [{ name: "Example" }]);
  // The same array comes back, changed in place. A comparison by reference would see no change,
  // yet the test expects the payment to be both shown and saved.
  const pay = (former: Order[]) => {
    // As many do, although React forbids it.
    for (const order of former) order.isPaid = true;
    return former;
  };
  return (
    <>
      <button onClick={() => setOrders([...orders, { name: "Tea" }])}>Add</button>
      <button onClick={() => setOrders(pay)}>Pay</button>
    </>
  );
}

function Sum() {
  // The initial value here is empty, so the "Example" that the test finds in this paragraph stems
  // from the one that `Orders` passes for the same key.
  const [orders] = useLocalStorage<Order[]>("orders", []);
  return <p role="status">{orders.map((one) => one.name + (one.isPaid ? " paid" : "")).join()}</p>;
}

test("pages share what the user enters, and save nothing before", async () => {
  const screen = await render(
    <>
      <Orders />
      <Sum />
    </>,
  );
  const status = screen.getByRole("status");
  await expect.element(status).toHaveTextContent("Example");
  expect(localStorage.length).toBe(0);
  await screen.getByText("Add").click();
  await screen.getByText("Pay").click();
  await expect.element(status).toHaveTextContent("Example paid,Tea paid");
  expect(localStorage.getItem("orders")).toContain('"Tea","isPaid":true');

  // The browser sends a `storage` event to the other windows of an origin, not to the one that
  // writes. An empty iframe shares this origin, so writing through its `localStorage` acts as a
  // second tab.
  const frame = document.body.appendChild(document.createElement("iframe"));
  frame.contentWindow!.localStorage.setItem("orders", '[{"name":"Of another window"}]');
  await expect.element(status).toHaveTextContent("Of another window");
  frame.remove();
});
